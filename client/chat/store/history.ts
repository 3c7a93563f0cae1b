import type { ChatEvents, MessageRow, RunningReply } from '../../../server/shared/records/chat.ts';
import { bare, isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { api } from '../../shared/api/index.ts';
import { resetContext } from '../../shared/contextResets.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sharedRead } from '../../shared/live/sharedRead.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { mergeStored, takeOver } from './merge.ts';
import { keepNewest } from './newest.ts';
import type { Tasks } from './recentTasks.ts';
import {
  addressOfCrew,
  type ChatMessage,
  type ChatSession,
  createMessage,
  endTyping,
  isReply,
  textOf,
} from './records.ts';
import { hasWords } from './replies.ts';
import { readAgentRows, readCrewRows, readNote, readReply, readSystemRows } from './rows.ts';
import type { Sessions } from './sessions.ts';

const EMPTY_ROW = {
  job_id: null,
  task_id: null,
  crew_id: null,
  steps_json: null,
  thinking: null,
  segments_json: null,
  duration_ms: null,
};
const RETRY_MS = 300;
const READ_BACK_TRIES = 3;

export type History = ReturnType<typeof useHistory>;

/** What the backend has kept of the conversations. */
export function useHistory(
  { list, findSession, append, noteActivity }: Sessions,
  nameOf: (id: string | null) => string,
  tasks: Tasks,
) {
  const board = useBoardStore();

  const reads = new WeakMap<ChatSession, Promise<void>>();

  /** Once for each conversation, unless it could not be read; whoever asks meanwhile waits for the same. */
  async function loadSessionHistory(sessionId: string): Promise<void> {
    const session = findSession(sessionId);
    if (!session) return;
    if (!session.isHistoryLoaded) reads.set(session, load(session));
    await reads.get(session);
  }

  async function load(session: ChatSession): Promise<void> {
    session.isHistoryLoaded = true;
    try {
      await readHistory(session);
      session.historyFailure = '';
    } catch (error) {
      session.isHistoryLoaded = false;
      console.error(`[Chat] Failed to load history of ${session.id}:`, error);
      session.historyFailure = t('chat.systemMsg.loadHistoryFailed', { msg: (error as Error).message });
    }
  }

  function readAgain(session: ChatSession): Promise<void> {
    session.isHistoryLoaded = false;
    return loadSessionHistory(session.id);
  }

  async function readHistory(session: ChatSession): Promise<void> {
    const { type, agentId, crewId } = session;
    if (type === 'system') {
      const { messages = [] } = await api.getSystemHistory();
      if (messages.length > 0) session.messages = readSystemRows(messages).map(createMessage);
    } else if (type === 'crew') {
      const open = session.messages.filter(({ isStreaming }) => isStreaming);
      const { messages = [], running = [], taskId = null } = await api.getCrewMessageHistory(crewId);
      session.historyUntil = messages.at(-1)?.timestamp ?? '';
      takeUp(session, running);
      const isWorking = taskId !== null && !tasks.finished.has(taskId);
      // A message that is on its way says by itself what comes of it.
      if (!session.request)
        Object.assign(session, { isTyping: isWorking, taskId: isWorking ? taskId : null });
      join(session, readCrewRows(messages, nameOf));
      const going = new Set([taskId, ...running.map(reply => reply.taskId)]);
      settle(session, open, going);
    } else {
      const { messages = [], running = [] } = await api.getMessageHistory(agentId);
      takeUp(session, running);
      const cleared = messages.findLast(row => readNote(row)?.type === 'context-cleared');
      if (cleared) resetContext(session.id, cleared.timestamp);
      join(session, readAgentRows(messages, nameOf));
    }
    const newest = session.messages.at(-1);
    if (newest) session.lastMessageTime = Math.max(session.lastMessageTime, Date.parse(newest.timestamp));
  }

  const join = (session: ChatSession, stored: Parameters<typeof createMessage>[0][]) => {
    session.messages = keepNewest(session, mergeStored(session.messages, stored.map(createMessage)));
  };

  /** A message that was said elsewhere: the event holds all of its row. */
  function takeIn(session: ChatSession, { from, to, details, content, ...row }: ChatEvents['log']): void {
    const stored: MessageRow = {
      ...EMPTY_ROW,
      ...row,
      from_agent: from,
      to_agent: to,
      content: typeof content === 'string' ? content : JSON.stringify(content),
      details_json: details ? JSON.stringify(details) : null,
    };
    if (readNote(stored)?.type === 'context-cleared') resetContext(session.id, row.timestamp);
    const read = session.type === 'crew' ? readCrewRows : readAgentRows;
    join(session, read([stored], nameOf));
    session.lastMessageTime = Math.max(session.lastMessageTime, Date.parse(row.timestamp));
  }

  /** Ends what a crew was saying, or was still to say, when the connection was lost and its run has ended since. */
  function settle(session: ChatSession, open: ChatMessage[], going: Set<string | null>): void {
    const hasEnded = ({ taskId }: ChatMessage) => !going.has(taskId ?? null);
    const cut = open.filter(message => message.isStreaming && hasEnded(message));
    for (const message of cut) Object.assign(message, { isStreaming: false, end: 'cut-off' });
    session.messages = session.messages.filter(message => !cut.includes(message) || hasWords(message));
    const newest = session.messages.at(-1);
    const isAsked = newest?.sender === 'user' && newest.taskId && !session.request;
    if (isAsked && hasEnded(newest)) newest.state = 'dropped';
  }

  /** A reply that is under way stands where it began, with all that was written before the page was opened. */
  function takeUp(session: ChatSession, running: RunningReply[]): void {
    for (const { taskId, agentId, crewId, jobId, segments, startedAt: timestamp } of running) {
      // Its end was heard before this answer.
      if (tasks.finished.has(taskId)) continue;
      const reply = session.messages.find(
        message =>
          isReply(message) &&
          message.taskId === taskId &&
          isSameAgent(message.agentId, agentId) &&
          // What a member of a crew has said before is another reply.
          (message.isStreaming || !message.toldAt || message.toldAt >= timestamp),
      );
      if (reply) {
        // In a crew it stands below the notes that the page has made of it.
        if (reply.isStreaming && !crewId) Object.assign(reply, { timestamp });
        continue;
      }
      const text = textOf(segments);
      append(session, {
        sender: nameOf(agentId),
        agentId,
        taskId,
        jobId: jobId ?? undefined,
        text,
        segments,
        timestamp,
        toldAt: timestamp,
        isStreaming: true,
        isNew: true,
      });
    }
  }

  /**
   * Takes over what was stored of a reply: it is what a reload will show. The row comes a moment after the end
   * of the turn, so it is asked for more than once. Answers whether there was one.
   */
  async function readBack(message: ChatMessage, tries = READ_BACK_TRIES): Promise<boolean> {
    try {
      const row = (await api.getMessageByTask(message.taskId ?? '')).message;
      // The newest row of a task can be the card of the message that woke the agent.
      if (row?.type === 'chat' && isSameAgent(row.from_agent, message.agentId)) {
        takeOver(message, readReply(row));
        return true;
      }
    } catch (error) {
      console.error('[Chat] A stored reply could not be read:', error);
      return false;
    }
    if (tries <= 1) return false;
    await new Promise(resolve => setTimeout(resolve, RETRY_MS));
    return readBack(message, tries - 1);
  }

  /** One answer tells the list of conversations what it shows of those that nobody has opened yet. */
  const readLatest = sharedRead(api.getLatestMessages, ({ latest = {}, cleared = {} }) => {
    for (const session of list.value) {
      const { type, agentId, crewId } = session;
      const row = latest[type === 'crew' ? addressOfCrew(crewId) : bare(agentId)];
      const clearedAt = cleared[bare(agentId)];
      // The browser may have forgotten it, or another window have done it.
      if (clearedAt) resetContext(session.id, clearedAt);
      if (row && !session.isHistoryLoaded && session.messages.length === 0) showGlimpse(session, row);
    }
  });

  function showGlimpse(session: ChatSession, row: MessageRow): void {
    const read = session.type === 'crew' ? readCrewRows : readAgentRows;
    const newest = read([row], nameOf).at(-1);
    if (!newest || session.glimpse?.id === row.id) return;
    // It came while the connection was lost.
    if (session.glimpse) noteActivity(session, { isNews: !row.job_id });
    session.glimpse = { id: row.id, text: newest.text };
    session.lastMessageTime = Math.max(session.lastMessageTime, Date.parse(newest.timestamp!));
  }

  const loadLatest = () =>
    readLatest().catch(error => console.error('[Chat] Failed to read the newest messages:', error));

  /** After a time without live events: reads what was missed, and ends replies that have ended meanwhile. */
  async function catchUp(): Promise<void> {
    await Promise.all([board.fetchAll(), loadLatest()]);
    const isInUse = ({ isHistoryLoaded, isTyping, messages }: ChatSession) =>
      isHistoryLoaded || isTyping || messages.length > 0;
    await Promise.all(list.value.filter(isInUse).map(catchUpWith));
  }

  async function catchUpWith(session: ChatSession): Promise<void> {
    const running = session.messages.filter(message => message.isStreaming);
    const isBusy = board.agents.some(
      ({ id, status }) => isSameAgent(id, session.agentId) && status === 'busy',
    );
    for (const message of running) {
      const hasEnded = await readBack(message);
      // No turn works on it any more, and none has left an end: the backend was stopped in the middle.
      if (hasEnded || session.type !== 'p2p' || isBusy) continue;
      Object.assign(message, { isStreaming: false, end: 'cut-off' });
    }
    if (session.type === 'p2p' && !isBusy) endTyping(session);
    const newest = session.messages.at(-1);
    const wasRead = session.isHistoryLoaded || newest !== undefined;
    await readAgain(session);
    if (wasRead && session.messages.at(-1) !== newest) noteActivity(session);
  }

  return { loadSessionHistory, loadLatest, takeIn, readBack, catchUp };
}
