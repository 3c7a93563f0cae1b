import type { OfficialTool } from '../cli/officialTool.ts';
import type { ConnectorSession } from '../types.ts';
import { listSessions, MAX_HISTORY_MS, readHistory, type WecomMessage } from './commands.ts';
import type { WecomSession, WecomState } from './state.ts';
import { officialTime, readOfficialTime } from './times.ts';

const MINUTE_MS = 60_000;
/** A chat without news for so long is read less often, until the list shows some. */
const QUIET_AFTER_MS = 2 * MINUTE_MS;
const QUIET_PAUSE_MS = MINUTE_MS;

interface PollOptions {
  tool: OfficialTool;
  state: () => WecomState;
  /** When the host was started: what was said before is left alone. */
  startedAt: number;
  run: AbortSignal;
  take: (session: WecomSession, message: WecomMessage) => void;
  /** Stores what has changed. */
  save: () => void;
}

/** Reads what was said in the bot's chats each time it is called; answers the chats whose news can't be found. */
export function createPoll({
  tool,
  state,
  startedAt,
  run,
  take,
  save,
}: PollOptions): () => Promise<WecomSession[]> {
  /** When each chat was last read, and when it last had news. */
  const readings = new Map<string, { readAt: number; newsAt: number }>();

  function isDue({ chatId, lastMessageAt }: ConnectorSession, known: WecomSession | undefined): boolean {
    const now = Date.now();
    const reading = readings.get(chatId);
    const hasNews = !reading || !known || known.lastMessageAt !== lastMessageAt;
    const newsAt = hasNews ? now : reading.newsAt;
    const isQuiet = now - newsAt > QUIET_AFTER_MS && now - (reading?.readAt ?? 0) < QUIET_PAUSE_MS;
    if (!isQuiet) readings.set(chatId, { readAt: now, newsAt });
    return !isQuiet;
  }

  return async () => {
    const listed = await listSessions(tool);
    for (const chat of listed) {
      const known = state().sessions[chat.chatId];
      if (!isDue(chat, known)) continue;
      const session = {
        id: chat.chatId,
        name: chat.name,
        type: chat.type,
        lastMessageAt: chat.lastMessageAt,
        notBefore: known?.notBefore ?? officialTime(startedAt),
      };
      const { messages, missingMessageAt } = await readNews(tool, session, known, startedAt);
      // What nobody takes any more is read again at the next start.
      run.throwIfAborted();
      const processed = state().processed.at(-1);
      for (const message of messages) take(session, message);
      const read = missingMessageAt ? { ...session, missingMessageAt } : session;
      const isSame = JSON.stringify(read) === JSON.stringify(known) && processed === state().processed.at(-1);
      state().sessions[chat.chatId] = read;
      if (!isSame) save();
    }
    return listed
      .flatMap(({ chatId }) => state().sessions[chatId] ?? [])
      .filter(chat => chat.missingMessageAt);
  };
}

/** What was said in a chat since the last reading, and the activity of which the history doesn't know yet. */
async function readNews(
  tool: OfficialTool,
  session: WecomSession,
  known: WecomSession | undefined,
  startedAt: number,
): Promise<{ messages: WecomMessage[]; missingMessageAt?: string }> {
  const { id, lastMessageAt: activity, notBefore } = session;
  const messages = await readHistory(tool, id, readOfficialTime(known?.lastMessageAt) ?? startedAt);
  const activeAt = readOfficialTime(activity);
  const isFound = () =>
    messages.some(
      ({ send_time: time }) => time?.slice(0, 'YYYY-MM-DD HH:MM'.length) === activity!.slice(0, 16),
    );
  const isTracked = activeAt !== null && activity! >= notBefore && Date.now() - activeAt < MAX_HISTORY_MS;
  if (isTracked && !isFound() && known?.missingMessageAt !== activity) {
    messages.push(...(await readHistory(tool, id, activeAt, activeAt + MINUTE_MS)));
  }
  messages.sort((a, b) => (a.send_time ?? '').localeCompare(b.send_time ?? ''));
  return { messages, ...(isTracked && !isFound() && { missingMessageAt: activity! }) };
}
