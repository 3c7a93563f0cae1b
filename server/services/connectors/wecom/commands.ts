/*
 * Puts requests to WeCom into commands of the official tool and its printed JSON into typed
 * records. Chats and history are read here to the end, while for sending only the arguments are
 * made, which the caller runs. Entries that aren't records are dropped, and fields stay unchecked
 * unless a function converts them.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { OfficialTool } from '../cli/officialTool.ts';
import { parseJsonOutput } from '../cli/output.ts';
import { refusal } from '../refusals.ts';
import type { ConnectorSession } from '../types.ts';
import { officialTime } from './times.ts';

const MINUTE_MS = 60_000;
/** The platform gives nothing older. */
export const MAX_HISTORY_MS = 6 * 24 * 60 * MINUTE_MS;

/** A message as the official tool gives it. */
export interface WecomMessage {
  send_time?: string;
  userid?: string;
  msg_type?: string;
  text?: { content?: string };
  mixed?: unknown;
  [media: string]: unknown;
}

interface HistoryPage {
  messages: WecomMessage[];
  has_more: boolean;
  next_cursor: string;
}

interface ListedSession {
  chat_id?: string;
  chat_name?: string;
  chat_type?: string;
  last_msg_time?: string;
}

/**
 * Compares the whole output: a mere search for the word would also accept `unauthorized`.
 */
export async function isAuthorized(tool: OfficialTool): Promise<boolean> {
  const { stdout } = await tool.run(['auth', 'show', '--status']);
  return stdout.trim() === 'authorized';
}

/** The chats in which somebody has spoken to the bot lately. */
export async function listSessions(tool: OfficialTool): Promise<ConnectorSession[]> {
  const { stdout } = await tool.run(['message', 'aibot', 'sessions', 'list']);
  const { sessions } = parseJsonOutput<{ sessions: ListedSession[] }>(stdout);
  // A chat without a usable id is left out, since nothing could be sent to it; a missing name
  // falls back to the id.
  return recordsIn(sessions).flatMap(({ chat_id: chatId, chat_name, chat_type, last_msg_time }) =>
    typeof chatId === 'string' && chatId
      ? {
          chatId,
          name: String(chat_name || chatId),
          type: String(chat_type || 'single'),
          lastMessageAt: last_msg_time ? String(last_msg_time) : null,
        }
      : [],
  );
}

/** All messages of a chat from a minute before a moment on; the platform tells of some of them late. */
export async function readHistory(
  tool: OfficialTool,
  chatId: string,
  from: number,
  to: number,
): Promise<WecomMessage[]> {
  // With `from` at 10:00 the window begins at 09:59, so successive reads overlap and the caller
  // must expect messages it has seen. A `from` ten days back is moved up to six days ago.
  const begin = Math.max(from - MINUTE_MS, Date.now() - MAX_HISTORY_MS);
  // Happens also when `to` itself is older than the history that the platform gives.
  if (to <= begin) return [];
  const window = ['--begin-time', officialTime(begin), '--end-time', officialTime(to), '--chat-id', chatId];
  const messages: WecomMessage[] = [];
  const cursors = new Set<string>();
  for (let cursor = ''; ; ) {
    const page = ['chat', 'messages', 'list', ...window, ...(cursor ? ['--cursor', cursor] : [])];
    const answer = parseJsonOutput<HistoryPage>((await tool.run(page)).stdout);
    messages.push(...recordsIn(answer.messages));
    // An empty cursor ends the loop, be it that nothing is left or that the next cursor is
    // missing.
    cursor = answer.has_more === true ? String(answer.next_cursor ?? '') : '';
    if (!cursor) return messages;
    // Cursors A, B, A would go round forever. The throw gives up the pages gathered so far, so no
    // partial history passes for a whole one.
    if (cursors.has(cursor)) throw refusal('wecomRepeatedCursor');
    cursors.add(cursor);
  }
}

/**
 * `readSent` in `echoes.ts` recognises a sent message by these leading words and the JSON after
 * `--json`; change both together, or the bot's own messages are no longer known as echoes.
 */
export const sendArgs = (chatId: string, content: string) => [
  ...['message', 'aibot', 'send', '--json'],
  JSON.stringify({ chat_id: chatId, msg_type: 'markdown', markdown: { content } }),
];

const recordsIn = <Entry extends object>(list: Entry[] | undefined): Entry[] =>
  Array.isArray(list) ? list.filter(isRecord) : [];
