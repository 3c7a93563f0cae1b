import { titleForUsers } from '../../../models/appWorkflows.ts';
import { listOpeners } from '../../../models/chatNews.ts';
import type {
  ChatNote,
  MessageDetails,
  MessageRow,
  ReplyEnd,
  ToolStep,
  TurnSegment,
} from '../../../shared/records/chat.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { readStoredTime } from '../../../shared/rules/localTime.ts';
import {
  AGENT_MESSAGE,
  readCloseout,
  readTeamWork,
  readWake,
  type Wake,
} from '../../../shared/rules/messages/agentPrompts.ts';
import { CHAT_NOTE } from '../../../shared/rules/messages/chatMessage.ts';
import { readableReply } from '../../../shared/rules/messages/workflowReply.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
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
  const isReply = (row: MessageRow) =>
    row.from_agent === agentId && row.type === 'chat' && row.task_id !== null;
  const replies = rows.filter(isReply);
  const openers = new Map(
    listOpeners(replies.map(({ task_id }) => task_id!)).map(row => [taskOf(row), row] as const),
  );
  const isRemembered = ({ task_id, job_id }: MessageRow) =>
    known.has(task_id!) || (!job_id && openers.get(task_id!)?.from_agent === 'dashboard');
  const written = new Set(replies.flatMap(row => messagesIn(row).map(({ text }) => text)));

  return rows.flatMap(row => {
    if (isReply(row)) return isRemembered(row) ? [] : readTurn(row, openers.get(row.task_id!));
    const taskId = taskOf(row);
    // It stands above its answer.
    if (row.from_agent !== agentId && taskId && (openers.has(taskId) || isToCome(taskId))) return [];
    if (row.from_agent === 'dashboard' && row.type !== 'task_assign') return [];
    const entry = readCard(row, agentId);
    return entry && !(row.from_agent === agentId && written.has(entry.text)) ? entry : [];
  });
}

const taskOf = (row: MessageRow): string | null => row.task_id ?? detailsOf(row).taskId ?? null;

/** A turn of the agent that nobody has told it of: what it was woken by, whom it has written to, and what it said. */
function readTurn(row: MessageRow, opener: MessageRow | undefined): Entry[] {
  const { startedAt, end, jobTitle } = detailsOf(row);
  const at = timeOf(row);
  const begunAt = readStoredTime(startedAt)?.getTime() ?? at;
  const job = row.job_id && (jobTitle || titleForUsers(row.job_id) || row.job_id);
  const isBrought = opener?.type === 'connector_message';
  const cause = opener && readCard(opener, row.from_agent!);
  const where = job ? ` in a step of the job ${inQuotes(job)}` : '';
  const failure = end === 'error' && ` (then your turn failed: ${inQuotes(row.content ?? '')})`;
  const said = end === 'error' ? textsIn(row).join('\n\n') : readableReply(row.content ?? '');
  return [
    ...(cause ? [{ ...cause, at: begunAt }] : []),
    ...joinedIn(row).map(entry => ({ ...entry, at: begunAt })),
    ...messagesIn(row).map(({ to, text }) => ({ at, head: `You wrote to ${to}${where}`, text })),
    { at, head: `You said${where}${failure || (end && ENDS[end]) || ''}`, text: said || '(nothing)' },
  ].map(entry => ({ ...entry, isBrought }));
}

/** What has come in, and what the page has done there; null for what says nothing to an agent. */
function readCard(row: MessageRow, agentId: string): Entry | null {
  const { type, from_agent: from, to_agent: to } = row;
  const content = row.content ?? '';
  const tell = (head: string, text = content): Entry => ({ at: timeOf(row), head, text });
  if (type === CHAT_NOTE) return readNote(parse<ChatNote>(content), tell);
  if (from === 'dashboard') return tell('The user gave you work');
  if (from === 'hook') {
    const { trigger, task, event, data }: Wake = readWake(content) ?? { trigger: '', task: content };
    return tell(`Your trigger ${inQuotes(trigger)} woke you`, [task, event, data].filter(Boolean).join('\n'));
  }
  if (type === 'agent_msg') {
    const text = AGENT_MESSAGE.read(content)?.text ?? content;
    return from === agentId
      ? tell(`You wrote to ${nameOf(to)}`, text)
      : tell(`${nameOf(from)} wrote to you`, text);
  }
  if (type === 'subagent_result') return tell('Your sub-agent reported');
  if (type === 'node_closeout') {
    if (readTeamWork(content)) return tell('Somebody of the team asked you for work');
    const run = readCloseout(content);
    const place = inQuotes(run?.places.join(' › ') ?? '');
    return tell(`You were to take over the result of a run at ${place} (${run?.state})`, run?.output);
  }
  if (type === 'connector_message') {
    const { senderName, senderId, chatName, isGroup } = detailsOf(row).origin ?? {};
    const sender = inQuotes(senderName || senderId || 'somebody');
    const group = isGroup ? ` in the group ${inQuotes(chatName || '')}` : '';
    return {
      ...tell(`${sender} wrote to you on ${from?.replace('connector:', '')}${group}`),
      isBrought: true,
    };
  }
  return content ? tell('Notice in this chat') : null;
}

function readNote(note: ChatNote | null, tell: (head: string, text: string) => Entry): Entry | null {
  switch (note?.type) {
    case 'job-started': {
      const { jobId, title = titleForUsers(jobId), stepCount } = note;
      return tell(
        'The user had a job made of a plan of yours',
        `${title} (job id: ${jobId}, steps: ${stepCount})`,
      );
    }
    case 'card-saved':
      return tell('The user saved the execution template that you had proposed', note.name);
    default:
      return null;
  }
}

/** What has reached the agent while it worked. */
function joinedIn(row: MessageRow): Omit<Entry, 'at'>[] {
  return segmentsOf(row).flatMap(segment => {
    if (segment.type !== 'notification' || segment.pending) return [];
    const { kind, fromName, text } = segment;
    const name = inQuotes(fromName ?? '');
    if (kind === 'agent_message') return { head: `${name} wrote to you`, text };
    if (kind === 'trigger') return { head: `Your trigger ${name} reached you, too`, text };
    return kind === 'subagent' ? { head: `Your sub-agent ${name} reported`, text } : [];
  });
}

/** What the agent has written to others meanwhile. */
function messagesIn(row: MessageRow): { to: string; text: string }[] {
  const calls = segmentsOf(row).filter(segment => segment.type === 'tool');
  const steps = calls.length > 0 ? [] : (parse<ToolStep[]>(row.steps_json) ?? []);
  const all = [...calls, ...steps.map(step => ({ ...step, params: parse<Params>(step.params) }))];
  return all.flatMap(({ name, ok, params }) => {
    const text = String(params?.content ?? '');
    if (!ok || !text) return [];
    if (name === 'notify_user') return { to: 'the user, in a notice', text };
    return name === 'send_agent_message' ? { to: nameOf(bare(String(params?.agent_id))), text } : [];
  });
}

type Params = Record<string, unknown> | null;

const textsIn = (row: MessageRow): string[] =>
  segmentsOf(row).flatMap(segment => (segment.type === 'text' ? segment.text : []));

const segmentsOf = (row: MessageRow): TurnSegment[] => parse<TurnSegment[]>(row.segments_json) ?? [];

const nameOf = (agentId: string | null): string => {
  const name = agentId && parseAgentMd(agentId)?.name;
  return inQuotes(String(name || agentId));
};

const timeOf = ({ timestamp }: MessageRow): number => readStoredTime(timestamp)?.getTime() ?? 0;

const detailsOf = ({ details_json }: MessageRow): MessageDetails => parse(details_json) ?? {};

function parse<T>(json: string | null | undefined): T | null {
  try {
    return json ? JSON.parse(json) : null;
  } catch {
    return null;
  }
}
