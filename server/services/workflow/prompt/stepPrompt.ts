import type { Job, JobStep } from '../../../shared/records/jobs.ts';
import { applyAppWorkspace, appWorkspaceNotice, findAppWorkspace } from '../../../storage/appWorkspace.ts';
import { describeNode } from '../../map/index.ts';
import type { Worker } from '../agents.ts';
import { readCard } from './card.ts';
import { earlierOutputsBlock } from './earlierOutputs.ts';
import { assertKnowledgePromptFits, knowledgePromptBlock } from './knowledge.ts';
import { injectLibraryReferences } from './libraryReferences.ts';
import { completionMarker, stepEndingRules } from './marker.ts';
import { applyJobVars, outputContractBlock, runValues } from './runValues.ts';

const INPUT = '{input}';

export interface StepWork {
  job: Pick<Job, 'id' | 'title'>;
  /** All steps of the job, in order. */
  steps: JobStep[];
  /** Which of them is to be done, counted from 1. */
  position: number;
  executionId: string;
  /** What the user adds when the step runs again, */
  note?: string | null;
  /** and what a review had against its last result. */
  reviewFeedback?: string | null;
}

/**
 * Everything an agent needs for one step, as it remembers nothing of the steps before. Fails only when the knowledge
 * that it must have leaves no room.
 */
export async function buildStepMessageContent(work: StepWork, worker: Worker): Promise<string> {
  const { job, steps, position, executionId, note, reviewFeedback } = work;
  const step = steps[position - 1]!;
  const { input, vars, context } = runValues(executionId);
  const workspace = findAppWorkspace(job.id);
  const isByCard = step.step_type === 'plandeck' || step.step_type === 'review';
  const card = isByCard && step.plandeck_id && readCard(step.plandeck_id, vars, workspace);

  const written = step.description ?? '';
  const withVars = applyJobVars(written, vars);
  const withInput = input ? withVars.replaceAll(INPUT, () => input) : withVars;
  const description = applyAppWorkspace(withInput, workspace);

  const body = [
    `请执行工作「${job.title}」的第 ${position}/${steps.length} 步\n\n`,
    workspace && appWorkspaceNotice(workspace),
    `步骤名称：${step.title}\n`,
    description && `步骤描述：${description}\n`,
    describeNode([step.node_id, context?.nodeId]),
    knowledgePromptBlock(context),
    input && !written.includes(INPUT) && `\n[用户原始输入] ${input}\n`,
    await earlierOutputsBlock(worker, steps.slice(0, position - 1)),
    card && `\n---\n\n关联 Plandeck 模板：\n\n${card}`,
    note && `\n---\n\n**用户补充说明（请注意以下调整）：**\n\n${note}\n`,
    reviewFeedback && `\n---\n\n**审核驳回意见（请根据以下意见修改后重新提交）：**\n\n${reviewFeedback}\n`,
  ];
  const marker = completionMarker({ jobId: job.id, position, executionId });
  const prompt = [
    injectLibraryReferences(body.filter(Boolean).join('')),
    position === steps.length ? outputContractBlock(context) : '',
    stepEndingRules(marker, step.step_type === 'review'),
  ].join('');
  assertKnowledgePromptFits(prompt, context, worker.agentId);
  return prompt;
}
