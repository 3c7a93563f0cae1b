/*
 * Builds the one message for a job that is done in a single go. The run's stored values are looked
 * up by execution id, the parts of the body are joined in a fixed order with empty ones dropped,
 * and library references in that body are resolved. The ending rules come last.
 */
import type { Job } from '../../../shared/records/jobs.ts';
import { appWorkspaceNotice, findAppWorkspace } from '../../../storage/appWorkspace.ts';
import { describeNode } from '../../map/index.ts';
import { readCard } from './card.ts';
import { assertKnowledgePromptFits, knowledgePromptBlock } from './knowledge.ts';
import { injectLibraryReferences } from './libraryReferences.ts';
import { completionMarker, jobEndingRules } from './marker.ts';
import { outputContractBlock, runValues } from './runValues.ts';

/** Everything an agent needs for a job that has no steps. */
export async function buildJobMessageContent(
  job: Job,
  executionId: string,
  agentId: string,
): Promise<string> {
  const { vars, context } = runValues(executionId);
  const body = [
    `请执行工作「${job.title}」`,
    job.description && `\n\n工作描述：${job.description}`,
    describeNode([context?.nodeId]),
    knowledgePromptBlock(context),
    job.plandeck_id && describeCard(job, job.plandeck_id, vars),
    outputContractBlock(context),
  ];
  const marker = completionMarker({ jobId: job.id, executionId });
  // Added after the injection, so that the reply format stays behind any library text.
  const prompt = injectLibraryReferences(body.filter(Boolean).join('')) + jobEndingRules(marker);
  // Measures the finished prompt, library text included, and throws if it is too large.
  assertKnowledgePromptFits(prompt, context, agentId);
  return prompt;
}

function describeCard(job: Job, plandeckId: string, vars: Record<string, unknown>): string {
  const workspace = findAppWorkspace(job.id);
  const card = readCard(plandeckId, vars, workspace);
  // The notice is given even when the card can't be read.
  const notice = workspace ? `\n\n${appWorkspaceNotice(workspace)}` : '';
  return notice + (card ? `\n\n---\n\n完整 Plandeck 模板参考：\n\n${card}` : '');
}
