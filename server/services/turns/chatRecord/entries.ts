import { titleForUsers } from '../../../models/appWorkflows.ts';
import type { MessageRow, ReplyEnd } from '../../../shared/records/chat.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import { readableReply } from '../../../shared/rules/messages/workflowReply.ts';
import { nameOf, readCard } from './cards.ts';
import {
  detailsOf,
  isReplyOf,
  messagesIn,
  readTurns,
  type StoredTurn,
  segmentsOf,
  taskOf,
  timeOf,
} from './rows.ts';
import { type Entry, inQuotes } from './write.ts';

/** Why an agent stopped in the middle. */
const ENDS: Partial<Record<ReplyEnd, string>> = {
  cancelled: ' (the user stopped you there)',
  interrupted: " (the user's next message interrupted you there)",
  'cut-off': ' (the program ended there)',
  length: ' (the model had no room left to go on)',
  filtered: ' (the vendor of the model held the answer back)',
};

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
  return [...cards, ...turns.flatMap(readTurn)];
}

/** A turn that the agent doesn't remember: what it was woken by, whom it has written to, and what it said. */
function readTurn({ reply, opener }: StoredTurn): Entry[] {
  const { startedAt, end, jobTitle } = detailsOf(reply);
  const at = timeOf(reply);
  const begunAt = readStoredTime(startedAt)?.getTime() ?? at;
  const job = reply.job_id && (jobTitle || titleForUsers(reply.job_id) || reply.job_id);
  const isBrought = opener?.type === 'connector_message';
  const cause = opener && readCard(opener, reply.from_agent!);
  const where = job ? ` in a step of the job ${inQuotes(job)} (id: ${reply.job_id})` : '';
  const failure = end === 'error' && ` (then your turn failed: ${inQuotes(reply.content ?? '')})`;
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
      head: `You said${where}${failure || (end && ENDS[end]) || ''}${toolsIn(reply)}`,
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
