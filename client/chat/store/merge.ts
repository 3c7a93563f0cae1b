import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { type ChatMessage, isReply } from './records.ts';

/** What the user says, and what the system notes, is stored within this time. */
export const CLOSE_MS = 5000;

/**
 * Joins what the history holds with what the page has already shown. Messages that are in both stay as they are
 * on the page, except a reply that still seemed to run: its stored form is its end.
 */
export function mergeStored(shown: ChatMessage[], stored: ChatMessage[]): ChatMessage[] {
  const missing = [...stored];
  const known = new Set(shown.flatMap(({ id }) => id ?? []));
  for (const message of shown) {
    const at = missing.findIndex(row => (message.id || !known.has(row.id ?? '')) && isSame(row, message));
    const [row] = at < 0 ? [] : missing.splice(at, 1);
    if (row && message.isStreaming) takeOver(message, row);
    else if (row) {
      message.id ??= row.id;
      // The clock was set back since.
      if (Date.parse(message.timestamp) > Date.now()) message.timestamp = row.timestamp;
      if (row.sender === 'user') message.state = row.state;
    }
  }
  return [...shown, ...missing].sort((a, b) =>
    a.timestamp < b.timestamp ? -1 : Number(a.timestamp > b.timestamp),
  );
}

/** Puts the stored form of a reply in place of what was streamed; what the row doesn't have stays. */
export function takeOver(message: ChatMessage, { id, text, ...stored }: Partial<ChatMessage>): void {
  message.id = id;
  message.end = stored.end;
  if (text) message.text = text;
  if (stored.segments) message.segments = stored.segments;
  if (stored.steps) message.steps = stored.steps;
  if (stored.thinking) message.thinking = stored.thinking;
  if (stored.jobTitle) message.jobTitle = stored.jobTitle;
  if (stored.durationMs !== undefined) message.durationMs = stored.durationMs;
  message.isStreaming = false;
}

function isSame(row: ChatMessage, message: ChatMessage): boolean {
  if (message.id) return message.id === row.id;
  if (row.kind !== message.kind) return false;
  // In a crew, the same member can speak again in the same task, and notes follow each other quickly.
  if (row.toldAt && message.toldAt && row.toldAt < message.toldAt) return false;
  // Why a turn failed is noted by the page; older rows have it as the reply.
  const isOutcome = row.sender === 'system' || isReply(row);
  if (isOutcome && row.taskId && message.sender === 'system') return row.taskId === message.taskId;
  if (isReply(row) && isReply(message)) {
    const isSameText = row.text === message.text;
    return (
      isSameAgent(row.agentId, message.agentId) && (row.taskId ? row.taskId === message.taskId : isSameText)
    );
  }
  if (row.sender !== message.sender) return false;
  // What the page notes of crews and failures is stored in other words.
  const distance = Math.abs(momentOf(row) - momentOf(message));
  const isReworded = row.sender === 'system' && !row.kind;
  return distance < CLOSE_MS && (isReworded || row.text === message.text);
}

/** A busy page hears of something long after it was told. */
const momentOf = ({ toldAt, timestamp }: ChatMessage): number => Date.parse(toldAt || timestamp);
