import { getExecution, updateExecutionContext } from '../../models/jobExecutions.ts';
import type { ExecutionContext, JobStep } from '../../shared/records/jobs.ts';
import { readableReply } from '../../shared/rules/messages/workflowReply.ts';

const MAX_SAID_CHARS = 4000;

/** What an agent has said instead of finishing a step; its questions stand at the end. */
export const saidInstead = ({ status, output }: JobStep): string =>
  status === 'completed' ? '' : readableReply(output ?? '').slice(-MAX_SAID_CHARS);

/** Keeps what the user adds to a step as long as the run goes on, with the words of the agent to which it is the answer. */
export function addNote(executionId: string, step: JobStep, text: string): void {
  const notes = getExecution(executionId)?.context?.notes ?? {};
  const others = (notes[step.id] ?? []).filter(note => note.text !== text);
  const note = { text, said: saidInstead(step) };
  updateExecutionContext(executionId, { notes: { ...notes, [step.id]: [...others, note] } });
}

/** What the agent of a step is to know of them; a reviewer also reads those on the steps before. */
export function describeNotes(steps: JobStep[], position: number, context: ExecutionContext | null): string {
  const step = steps[position - 1]!;
  const describe = ({ id }: JobStep, said: string, added: string) =>
    (context?.notes?.[id] ?? []).map(note => (note.said && block(said, note.said)) + block(added, note.text));
  const ofOthers = step.step_type === 'review' ? steps.slice(0, position - 1) : [];
  return [
    ...ofOthers.flatMap((other, index) => {
      const place = `第 ${index + 1} 步「${other.title}」`;
      return describe(other, `${place}的智能体曾说：`, `用户对${place}的补充说明：`);
    }),
    ...describe(step, '你上次执行这一步时说：', '用户补充说明（请注意以下调整）：'),
  ].join('');
}

export const block = (heading: string, text: string): string => `\n---\n\n**${heading}**\n\n${text}\n`;
