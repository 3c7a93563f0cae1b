import type {
  ChatNote,
  MessageDetails,
  MessageRow,
  ToolStep,
  TurnSegment,
} from '../../../server/shared/records/chat.ts';
import { readStoredTime } from '../../../server/shared/rules/localTime.ts';
import {
  CHAT_NOTE,
  STEP_NEWS,
  splitMentions,
  splitQuote,
} from '../../../server/shared/rules/messages/chatMessage.ts';
import { readableReply } from '../../../server/shared/rules/messages/workflowReply.ts';
import { translate as t } from '../../shared/i18n.ts';
import { faultText } from '../../shared/names/runFaults.ts';
import { explainFailure } from './failures.ts';
import { buildLegacySegments } from './legacySegments.ts';
import { CLOSE_MS } from './merge.ts';
import { describeNote } from './notes.ts';
import { fileAt } from './outgoing.ts';
import { type ChatMessage, textOf } from './records.ts';

/** Nobody reads an answer and writes the next message in less. */
const TYPING_MS = 1000;

/** What a row of the history says; the rest of a message depends on where it is shown. */
type Fields = Partial<ChatMessage> & Pick<ChatMessage, 'sender' | 'text'>;
type NameOf = (agentId: string | null) => string;

/** The rows of a direct chat that belong into it. */
export function readAgentRows(rows: MessageRow[], nameOf: NameOf): Fields[] {
  const isNotice = ({ type, from_agent }: MessageRow) =>
    (from_agent === 'system' && type !== 'node_closeout' && type !== CHAT_NOTE) ||
    /^(?:workflow|message)_/.test(type);
  return rows
    .filter(row => !isNotice(row))
    .flatMap((row, at, all) => {
      if (row.from_agent === 'dashboard') return readQuestion(row);
      if (row.type === CHAT_NOTE) return readNotes(row, nameOf);
      const reply = { ...readReply(row, all.slice(0, at)), ...agentChatFields(row, nameOf) };
      if (reply.end !== 'error') return reply;
      return reply.segments ? [reply, readFailure(row)] : readFailure(row);
    });
}

/** What the user wrote, without what only the agent needs of it. */
function readQuestion(row: MessageRow): Fields {
  const { text: written, quote, attachments = [], taskId, state, startedAt } = detailsOf(row);
  // Older messages have nothing but what the agent was given.
  const answer = written === undefined ? splitQuote(contentOf(row)) : null;
  const { text, paths } = splitMentions(written ?? answer?.text ?? contentOf(row));
  const files = [
    ...attachments,
    ...paths.filter(path => !attachments.some(file => file.path === path)).map(fileAt),
  ];
  return {
    id: row.id,
    sender: 'user',
    text,
    timestamp: startedAt ?? timeOf(row),
    quote: quote ?? (answer ? { senderName: answer.senderName, text: answer.quoted } : undefined),
    ...(files.length > 0 && { attachments: files }),
    taskId,
    state,
  };
}

/** What the page itself has done in the conversation; null for other rows. */
export function readNote({ type, content }: MessageRow): ChatNote | null {
  return type === CHAT_NOTE ? parse<ChatNote>(content) : null;
}

function readNotes(row: MessageRow, nameOf: NameOf): Fields[] {
  const note = readNote(row);
  const agentId = row.to_agent ?? '';
  const fields = note ? describeNote(note, { agentId, name: nameOf(agentId) }) : [];
  return fields.map(field => ({ ...field, id: row.id, timestamp: timeOf(row) }));
}

/** Why a turn failed, as the page tells it when it happens. */
function readFailure(row: MessageRow): Fields {
  const { text: msg, action } = explainFailure(contentOf(row), detailsOf(row).failure);
  return {
    sender: 'system',
    taskId: row.task_id ?? undefined,
    text: t('chat.systemMsg.agentError', { msg }),
    action,
    isFailure: true,
    timestamp: timeOf(row),
  };
}

function agentChatFields(
  row: MessageRow,
  nameOf: NameOf,
): Pick<ChatMessage, 'sender'> & Partial<ChatMessage> {
  const from = row.from_agent ?? '';
  if (row.type === 'connector_message') {
    const connectorType = from.startsWith('connector:') ? from.slice('connector:'.length) : 'connector';
    const { taskId, state, origin } = detailsOf(row);
    return { sender: 'user', kind: 'connector_message', connectorType, taskId, state, origin };
  }
  if (from === 'hook') return { sender: t('chat.hooks.title'), kind: 'hook' };
  if (row.type === 'agent_msg') {
    return { sender: nameOf(from), kind: 'agent_msg', agentFrom: from, agentTo: row.to_agent ?? '' };
  }
  if (row.type === 'node_closeout') return { sender: 'system', kind: 'node_closeout' };
  return { sender: nameOf(from), agentId: from };
}

export function readCrewRows(rows: MessageRow[], nameOf: NameOf): Fields[] {
  return questionsFirst(rows).flatMap((row, at, all) => {
    const from = row.from_agent ?? '';
    if (from === 'dashboard') return readQuestion(row);
    if (row.type === CHAT_NOTE) return readNotes(row, nameOf);
    const reply = {
      ...readReply(row, all.slice(0, at)),
      isFailure: row.type === 'crew_error' || row.type === 'crew_step_failed',
    };
    const { failure } = detailsOf(row);
    if (row.type === 'crew_error' && failure) {
      const { text: error, action } = explainFailure(reply.text, failure);
      return { ...reply, sender: 'system', text: t('chat.systemMsg.crewError', { error }), action };
    }
    if (from === 'hook') return { ...reply, sender: t('chat.hooks.title'), kind: 'hook' };
    if (from === 'system') return { ...reply, sender: 'system', ...readNotice(contentOf(row), row.type) };
    return { ...reply, sender: nameOf(from), agentId: from };
  });
}

/** What the user says is stored once the crew has taken it, which may by then have begun, failed or fallen silent. */
function questionsFirst(rows: MessageRow[]): MessageRow[] {
  const ordered: MessageRow[] = [];
  for (const row of rows) {
    const staysBefore = (earlier: MessageRow) =>
      Date.parse(row.timestamp) - Date.parse(earlier.timestamp) >= headStartOf(earlier);
    const at = row.from_agent === 'dashboard' ? ordered.findLastIndex(staysBefore) + 1 : ordered.length;
    ordered.splice(at, 0, { ...row, timestamp: ordered[at]?.timestamp ?? row.timestamp });
  }
  return ordered;
}

/** For how many milliseconds a row may stand before the question that it comes from. */
function headStartOf({ type, from_agent: from }: MessageRow): number {
  if (type === 'crew_started' || type === 'crew_step_started') return CLOSE_MS;
  const isAnswer = type === 'crew_error' || (type === 'crew_step_completed' && from === 'system');
  return isAnswer ? TYPING_MS : 0;
}

export function readSystemRows(rows: MessageRow[]): Fields[] {
  return rows.map(row => {
    const notice = readNotice(contentOf(row), row.type);
    return {
      ...notice,
      id: row.id,
      sender: 'system',
      kind: 'notice',
      timestamp: timeOf(row),
      jobId: notice.jobId ?? row.job_id ?? undefined,
    };
  });
}

/** So begins what an agent tells the user, in each language. */
const AGENT_NAME = /^【([^】]+)】/;

/** The words of a notice, and what it offers. */
export function readNotice(
  content: unknown,
  type?: string,
): Pick<ChatMessage, 'text' | 'action' | 'jobId' | 'appId' | 'isStepNews'> {
  const notice = typeof content === 'string' ? parse(content) : content;
  const isPlain = !notice || typeof notice !== 'object' || Array.isArray(notice);
  if (isPlain && typeof content === 'string') {
    return { text: content.replace(AGENT_NAME, (_, name) => t('chat.systemMsg.agentNotice', { name })) };
  }
  const { title, message, action, jobId, appId } = (notice ?? {}) as Notice;
  const text = [title, message].filter(Boolean).join(' — ') || `[${type || 'system'}]`;
  const isStepNews = STEP_NEWS.includes(type ?? '');
  return { text: faultText(readableReply(text)), action, jobId, appId, isStepNews };
}

interface Notice {
  title?: string;
  message?: string;
  action?: string;
  jobId?: string;
  appId?: string;
}

/** What is stored of a turn, behind `earlier` rows; it wins over what was streamed. */
export function readReply(row: MessageRow, earlier: MessageRow[] = []): Omit<ChatMessage, 'key' | 'sender'> {
  const { end, jobTitle } = detailsOf(row);
  const steps = parse<ToolStep[]>(row.steps_json) ?? undefined;
  const thinking = row.thinking || undefined;
  const stored = parse<TurnSegment[]>(row.segments_json);
  // A failed turn has the reason for its text.
  const text = end === 'error' ? textOf(stored) : contentOf(row);
  // Of older rows, only those of turns that came to their end have a duration.
  const isWhole = end !== undefined || row.duration_ms !== null;
  const timeline = stored && !isWhole ? withLastWords(stored, text) : stored;
  return {
    id: row.id,
    taskId: row.task_id ?? undefined,
    jobId: row.job_id ?? undefined,
    jobTitle,
    text,
    timestamp: startOf(row, earlier),
    toldAt: timeOf(row),
    end,
    steps,
    thinking,
    segments: timeline ?? buildLegacySegments({ text, thinking, steps }),
    durationMs: row.duration_ms ?? undefined,
  };
}

/** When a turn began. Older releases stored its question, or the note of its task, a moment later. */
function startOf(row: MessageRow, earlier: MessageRow[]): string {
  const { startedAt } = detailsOf(row);
  if (startedAt || !row.duration_ms) return startedAt ?? timeOf(row);
  const start = timeOf(row, row.duration_ms);
  const opens = ({ type, from_agent }: MessageRow) =>
    from_agent === 'dashboard' || type === 'crew_step_started';
  const since = earlier.slice(earlier.findLastIndex(other => !opens(other)) + 1).map(other => timeOf(other));
  return since.find(time => time > start) ?? start;
}

/** A failed turn says why in its text alone; the timeline ends where it broke off. */
function withLastWords(segments: TurnSegment[], text: string): TurnSegment[] {
  if (withoutSpaces(textOf(segments)).includes(withoutSpaces(text))) return segments;
  return [...segments, { type: 'text', text, stale: false }];
}

/** Text and timeline put different spaces between the parts of a turn. */
const withoutSpaces = (text: string) => text.replace(/\s+/g, '');

function contentOf({ content }: MessageRow): string {
  const text = typeof content === 'string' ? content : content ? JSON.stringify(content) : '';
  if (!text.startsWith('"') || !text.endsWith('"')) return text;
  const decoded = parse(text);
  return typeof decoded === 'string' ? decoded : text;
}

/** When the row was written, or this much earlier. */
function timeOf({ timestamp }: MessageRow, earlierMs = 0): string {
  const time = readStoredTime(timestamp);
  return new Date(time ? time.getTime() - earlierMs : 0).toISOString();
}

const detailsOf = ({ details_json }: MessageRow): MessageDetails => parse(details_json) ?? {};

function parse<T>(json: string | null): T | null {
  try {
    return json ? JSON.parse(json) : null;
  } catch {
    return null;
  }
}
