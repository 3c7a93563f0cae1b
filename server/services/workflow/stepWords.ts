import { archiveStepHistory, getStep, updateStep } from '../../models/jobSteps.ts';
import { partsOfReply } from '../../shared/rules/messages/workflowReply.ts';

/**
 * Keeps what an agent has said about its step, also when that doesn't end it: the user sees a question at once. What it
 * had said before goes into the history, unless the reply only adds the words that end the step to it.
 */
export function keepWords(stepId: string, status: string, reply: string): void {
  const before = partsOfReply(getStep(stepId)?.output ?? '').text;
  const isOnlyEnd = before && !partsOfReply(reply).text.trim();
  if (!isOnlyEnd) archiveStepHistory(stepId);
  updateStep(stepId, { status, output: isOnlyEnd ? `${before}\n\n${reply}` : reply });
}
