import { CliError } from '../cli/managedProcess.ts';
import type { OfficialTool } from '../cli/officialTool.ts';
import { dictionary } from '../dictionary.ts';
import type { ConnectorSession } from '../types.ts';
import { listSessions, MAX_HISTORY_MS, readHistory, type WecomMessage } from './commands.ts';
import type { WecomSession, WecomState } from './state.ts';
import { officialTime, readOfficialTime } from './times.ts';

const MINUTE_MS = 60_000;
/** A chat without news for so long is read less often, until the list shows some. */
const QUIET_AFTER_MS = 2 * MINUTE_MS;
const QUIET_PAUSE_MS = MINUTE_MS;
/** The list may show a new chat so much later than its first words. */
const LATE_MS = 10 * MINUTE_MS;

interface PollOptions {
  tool: OfficialTool;
  state: () => WecomState;
  run: AbortSignal;
  /** `isOld`: it was said before the bot was connected. */
  take: (session: WecomSession, message: WecomMessage, isOld: boolean) => void;
  /** Stores what has changed. */
  save: () => void;
}

/**
 * Reads what was said in the bot's chats each time it is called; answers the chats whose news can't be found. Times are
 * compared with others of the platform alone, as this computer's clock may be wrong.
 */
export function createPoll({ tool, state, run, take, save }: PollOptions): () => Promise<WecomSession[]> {
  /** When each chat was last read, and when it last had news. */
  const readings = new Map<string, { readAt: number; newsAt: number }>();
  /** When this run has last seen the list, as `performance.now()` tells it. */
  let listedAt: number | null = null;
  // Earlier versions didn't keep it.
  state().connectedAt ??= newestIn(state());

  function isDue({ chatId, lastMessageAt }: ConnectorSession, known: WecomSession): boolean {
    const now = Date.now();
    const reading = readings.get(chatId);
    const hasNews = !reading || known.lastMessageAt !== lastMessageAt;
    const newsAt = hasNews ? now : reading.newsAt;
    const isQuiet = now - newsAt > QUIET_AFTER_MS && now - (reading?.readAt ?? 0) < QUIET_PAUSE_MS;
    if (!isQuiet) readings.set(chatId, { readAt: now, newsAt });
    return !isQuiet;
  }

  /** A chat that was not in the list before has had its first words since then. */
  function beginningOf({ lastMessageAt }: ConnectorSession): string {
    const { connectedAt } = state();
    const newest = readOfficialTime(listedAt === null ? newestIn(state()) : lastMessageAt);
    if (newest === null) return connectedAt ?? '';
    const since = newest - LATE_MS - (listedAt === null ? 0 : performance.now() - listedAt);
    return [officialTime(since), connectedAt ?? ''].sort().at(-1)!;
  }

  /** The first time ever: what is there was said before, and from now on everything counts. */
  async function noteWhatWasSaid(): Promise<void> {
    const sessions = dictionary<WecomSession>();
    const listed = await listSessions(tool);
    const newest = Math.max(...listed.map(({ lastMessageAt }) => readOfficialTime(lastMessageAt) ?? 0));
    for (const chat of listed) {
      const activeAt = readOfficialTime(chat.lastMessageAt);
      const session = sessionOf(chat, '');
      sessions[chat.chatId] = session;
      // Whoever starts the bot waits for this, and where nobody has spoken lately the time alone tells enough.
      if (activeAt !== null && newest - activeAt > LATE_MS) {
        session.notBefore = officialTime(activeAt + MINUTE_MS);
        continue;
      }
      const unread = { messages: [], missingMessageAt: chat.lastMessageAt };
      const news = await readNews(tool, session, chat.lastMessageAt).catch(() => unread);
      const { messages, missingMessageAt } = news;
      run.throwIfAborted();
      for (const message of messages) take(session, message, true);
      // Others may say something in the same second, but what is missing still comes.
      session.notBefore = missingMessageAt ? officialTime(activeAt! + 1000) : (chat.lastMessageAt ?? '');
    }
    state().sessions = sessions;
    state().connectedAt = newestIn(state()) ?? '';
    save();
  }

  return async () => {
    if (state().connectedAt === null) {
      await noteWhatWasSaid();
      return [];
    }
    const { sessions } = state();
    const listingAt = performance.now();
    const listed = await listSessions(tool);
    const added = listed.filter(({ chatId }) => !sessions[chatId]);
    // All at once: after a kill, the news of one chat would tell nothing about the beginning of another.
    for (const chat of added) sessions[chat.chatId] = sessionOf(chat, beginningOf(chat), null);
    if (added.length > 0) save();
    listedAt = listingAt;

    let fault: CliError | null = null;
    for (const chat of listed) {
      const known = sessions[chat.chatId]!;
      if (!isDue(chat, known)) continue;
      const session = sessionOf(chat, known.notBefore);
      const since = known.lastMessageAt ?? known.notBefore;
      const news = await readNews(tool, session, since, known.missingMessageAt).catch(error => {
        // The platform may keep one chat from the bot, which goes on with the others.
        if (!(error instanceof CliError) || error.isUnconnected || error.isLoggedOut) throw error;
        fault ??= error;
        return null;
      });
      if (!news) continue;
      const { messages, missingMessageAt } = news;
      // What nobody takes any more is read again at the next start.
      run.throwIfAborted();
      const processed = state().processed.at(-1);
      for (const message of messages) take(session, message, false);
      const read = missingMessageAt ? { ...session, missingMessageAt } : session;
      const isSame = JSON.stringify(read) === JSON.stringify(known) && processed === state().processed.at(-1);
      sessions[chat.chatId] = read;
      if (!isSame) save();
    }
    if (fault) throw fault;
    return listed.flatMap(({ chatId }) => sessions[chatId] ?? []).filter(chat => chat.missingMessageAt);
  };
}

const sessionOf = (
  { chatId: id, name, type, lastMessageAt: activity }: ConnectorSession,
  notBefore: string,
  lastMessageAt = activity,
): WecomSession => ({ id, name, type, lastMessageAt, notBefore });

/** The platform's time of the last thing that was said anywhere; null while there is none. */
const newestIn = ({ sessions }: WecomState): string | null =>
  Object.values(sessions)
    .map(({ lastMessageAt }) => lastMessageAt ?? '')
    .sort()
    .at(-1) || null;

/** What was said in a chat since its last reading, and the activity of which the history doesn't know yet. */
async function readNews(
  tool: OfficialTool,
  { id, lastMessageAt: activity, notBefore }: WecomSession,
  since: string | null,
  missingBefore?: string,
): Promise<{ messages: WecomMessage[]; missingMessageAt?: string }> {
  const activeAt = readOfficialTime(activity);
  const until = Math.max(Date.now(), activeAt ?? 0) + MINUTE_MS;
  const messages = await readHistory(tool, id, readOfficialTime(since) ?? 0, until);
  const isFound = () =>
    messages.some(
      ({ send_time: time }) => time?.slice(0, 'YYYY-MM-DD HH:MM'.length) === activity!.slice(0, 16),
    );
  const isTracked = activeAt !== null && activity! >= notBefore && Date.now() - activeAt < MAX_HISTORY_MS;
  if (isTracked && !isFound() && missingBefore !== activity) {
    messages.push(...(await readHistory(tool, id, activeAt, activeAt + MINUTE_MS)));
  }
  messages.sort((a, b) => (a.send_time ?? '').localeCompare(b.send_time ?? ''));
  return { messages, ...(isTracked && !isFound() && { missingMessageAt: activity! }) };
}
