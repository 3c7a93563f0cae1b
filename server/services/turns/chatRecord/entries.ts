import { titleForUsers } from '../../../models/appWorkflows.ts';
import { detailsOf, segmentsOf, timeOf } from '../../../models/messageParts.ts';
import { getWorkflowState } from '../../../models/workflowState.ts';
import type { MessageRow } from '../../../shared/records/chat.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import { REPLY_ENDS } from '../../../shared/rules/messages/replyEnd.ts';
import { parseWorkflowReply, readableReply } from '../../../shared/rules/messages/workflowReply.ts';
import { nameOf, readCard } from './cards.ts';
import { isReplyOf, messagesIn, readTurns, type StoredTurn, taskOf } from './rows.ts';
import { type Entry, inQuotes } from './write.ts';

interface Chat {
  agentId: string;
  /** The tasks of the user's own messages: the agent remembers them by itself. */
  known: Set<string>;
  /** Whether the turn of a task is still to come. */
  isToCome: (taskId: string) => boolean;
}

/**
 * What rows of an agent's chat tell it that it doesn't remember. What an agent is to do in a turn of its own is told once
 * that is over: it would do it twice.
 */
export function readEntries(rows: MessageRow[], { agentId, known, isToCome }: Chat): Entry[] {
  const turns = readTurns(agentId, rows, known);
  const hasAnswer = new Set(turns.map(({ reply }) => reply.task_id));
  const written = new Set(rows.flatMap(row => messagesIn(row).map(({ text }) => text)));
  const cards = rows.flatMap(row => {
    const { from_agent: from, type } = row;
    const taskId = taskOf(row);
    if (isReplyOf(agentId, row) || (from === 'dashboard' && type !== 'task_assign')) return [];
    if (from !== agentId && taskId && (hasAnswer.has(taskId) || isToCome(taskId))) return [];
    const card = readCard(row, agentId);
    return card && !(from === agentId && written.has(card.text)) ? card : [];
  });
  const lastOfJobs = new Map(turns.map(({ reply }) => [reply.job_id, reply]));
  lastOfJobs.delete(null);
  return [...cards, ...turns.flatMap(readTurn), ...[...lastOfJobs.values()].flatMap(readStand)];
}

/** Whether a job goes on by itself once the user has answered to what the agent said in a step, or who has to see to that. */
function readStand(reply: MessageRow): Entry | [] {
  const { job_id: jobId, content } = reply;
  const job = `the job ${inQuotes(nameOfJob(reply))}`;
  const tell = (head: string): Entry => ({ at: timeOf(reply), head, text: '' });
  const goOn =
    'Only the user can have it go on where it stands, with "Retry" (重试) on its step; run_job would do all steps again';
  switch (getWorkflowState(jobId!)?.status) {
    case 'running':
      if (parseWorkflowReply(content ?? '').isWorkflow) return [];
      return tell(
        `That step of ${job} is still open. You will be given it again, with what the user says now`,
      );
    case 'error':
      return tell(`Since then ${job} has failed. ${goOn}`);
    case 'cancelled':
      return tell(`Since then ${job} was stopped. ${goOn}`);
    default:
      return [];
  }
}

const nameOfJob = (reply: MessageRow): string =>
  detailsOf(reply).jobTitle || titleForUsers(reply.job_id!) || reply.job_id!;

/** A turn that the agent doesn't remember: what it was woken by, whom it has written to, and what it said. */
function readTurn({ reply, opener }: StoredTurn): Entry[] {
  const { startedAt, end } = detailsOf(reply);
  const at = timeOf(reply);
  const begunAt = readStoredTime(startedAt)?.getTime() ?? at;
  const job = reply.job_id && nameOfJob(reply);
  const isBrought = opener?.type === 'connector_message';
  const cause = opener && readCard(opener, reply.from_agent!);
  const where = job ? ` in a step of the job ${inQuotes(job)} (id: ${reply.job_id})` : '';
  const [ending] = (end && REPLY_ENDS[end]) ?? [];
  const reason = end === 'error' ? `: ${inQuotes(reply.content ?? '')}` : '';
  const said = end === 'error' ? textsIn(reply).join('\n\n') : readableReply(reply.content ?? '');
  return [
    ...(cause ? [{ ...cause, at: begunAt }] : []),
    ...joinedIn(reply).map(entry => ({ ...entry, at: begunAt })),
    ...messagesIn(reply).map(({ to, text }) => {
      const receiver = to === null ? 'the user, in a notice' : nameOf(to);
      return { at, head: `You wrote to ${receiver}${where}`, text };
    }),
    {
      at,
      head: `You said${where}${ending ? ` (${ending}${reason})` : ''}${toolsIn(reply)}`,
      text: said || '(nothing)',
    },
  ].map(entry => ({ ...entry, isBrought }));
}

/** What has reached the agent while it worked. */
function joinedIn(reply: MessageRow): Omit<Entry, 'at'>[] {
  return segmentsOf(reply).flatMap(segment => {
    if (segment.type !== 'notification' || segment.pending) return [];
    const { kind, fromName, text } = segment;
    const name = inQuotes(fromName ?? '');
    if (kind === 'agent_message') return { head: `${name} wrote to you`, text };
    if (kind === 'trigger') return { head: `Your trigger ${name} reached you, too`, text };
    return kind === 'subagent' ? { head: `Your sub-agent ${name} reported`, text } : [];
  });
}

const MAX_TOOLS = 8;

/** With which tools the agent has worked: the user may want that again, or undone. */
function toolsIn(reply: MessageRow): string {
  const names = segmentsOf(reply).flatMap(segment => (segment.type === 'tool' ? segment.name : []));
  const shown = [...new Set(names)].slice(0, MAX_TOOLS);
  return shown.length > 0 ? `, after using ${shown.join(', ')}` : '';
}

const textsIn = (reply: MessageRow): string[] =>
  segmentsOf(reply).flatMap(segment => (segment.type === 'text' ? segment.text : []));
