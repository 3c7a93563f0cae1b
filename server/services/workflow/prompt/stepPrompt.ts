import { estimateTokens } from '../../../runtime/window/tokens.ts';
import type { Job, JobStep } from '../../../shared/records/jobs.ts';
import { applyAppWorkspace, appWorkspaceNotice, findAppWorkspace } from '../../../storage/appWorkspace.ts';
import { describeNode } from '../../map/index.ts';
import type { Worker } from '../agents.ts';
import { objectionTo } from '../rework.ts';
import { describeNotes } from '../stepNotes.ts';
import { readCard } from './card.ts';
import { doneBefore } from './doneBefore.ts';
import { earlierWork, writeWithWork } from './earlierWork.ts';
import { assertKnowledgePromptFits, knowledgePromptBlock, roomForPrompt } from './knowledge.ts';
import { injectLibraryReferences } from './libraryReferences.ts';
import { completionMarker, stepEndingRules } from './marker.ts';
import { applyJobVars, outputContractBlock, type RunValues, runValues } from './runValues.ts';

const INPUT = '{input}';

export interface StepWork {
  job: Pick<Job, 'id' | 'title'>;
  /** All steps of the job, in order. */
  steps: JobStep[];
  /** Which of them is to be done, counted from 1. */
  position: number;
  executionId: string;
}

/**
 * Everything an agent needs for one step, as it remembers nothing of the steps before. Fails only when the knowledge
 * that it must have leaves no room.
 */
export async function buildStepMessageContent(work: StepWork, worker: Worker): Promise<string> {
  const { steps, position, executionId } = work;
  const values = runValues(executionId);
  const earlier = earlierWork(steps, position, values.context);
  const { context } = values;
  const { agentId } = worker;
  const write = promptWriter(work, values);
  const left = roomForPrompt(context, agentId) - estimateTokens(write('', ''));
  const done = doneBefore(steps[position - 1]!, context, agentId, left);
  const prompt = await writeWithWork(work => write(work, done), earlier, context, worker);
  assertKnowledgePromptFits(prompt, context, agentId);
  return prompt;
}

/** Writes everything but the work before the step and what was done for it already, which are put into their places. */
function promptWriter(
  work: StepWork,
  { input, vars, context }: RunValues,
): (earlier: string, done: string) => string {
  const { job, steps, position, executionId } = work;
  const step = steps[position - 1]!;
  const workspace = findAppWorkspace(job.id);
  const isByCard = step.step_type === 'plandeck' || step.step_type === 'review';
  const card = isByCard && step.plandeck_id && readCard(step.plandeck_id, vars, workspace);

  const written = step.description ?? '';
  const withVars = applyJobVars(written, vars);
  const withInput = input ? withVars.replaceAll(INPUT, () => input) : withVars;
  const description = applyAppWorkspace(withInput, workspace);
  const objection = objectionTo(step, context);

  const before = [
    `请执行工作「${job.title}」的第 ${position}/${steps.length} 步\n\n`,
    workspace && appWorkspaceNotice(workspace),
    `步骤名称：${step.title}\n`,
    description && `步骤描述：${description}\n`,
    describeNode([step.node_id, context?.nodeId]),
    knowledgePromptBlock(context),
    input && !written.includes(INPUT) && `\n[用户原始输入] ${input}\n`,
  ];
  const behind = [
    card && `\n---\n\n关联 Plandeck 模板：\n\n${card}`,
    describeNotes(steps, position, context),
    objection && `\n---\n\n**审核驳回意见（请根据以下意见修改后重新提交）：**\n\n${objection.reason}\n`,
  ];
  const marker = completionMarker({ jobId: job.id, position, executionId });
  const ending = [
    position === steps.length ? outputContractBlock(context) : '',
    stepEndingRules(marker, step.step_type === 'review'),
  ];
  // A step that comes first has only its own earlier work.
  const heading = position > 1 ? '**前序步骤产出摘要（供你参考）：**\n\n' : '';
  return (earlier, done) => {
    const block = earlier && `\n---\n\n${heading}${earlier}\n\n---\n`;
    const body = [...before, block, ...behind, done].filter(Boolean).join('');
    return injectLibraryReferences(body) + ending.join('');
  };
}
