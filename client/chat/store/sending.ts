import type { SendMessageBody } from '../../../server/shared/records/chat.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { MAX_MESSAGE_LENGTH } from '../../../server/shared/rules/messages/chatMessage.ts';
import { api } from '../../shared/api/index.ts';
import type { RequestOptions } from '../../shared/api/request.ts';
import { getContextResetAt } from '../../shared/contextResets.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { setFiles } from './drafts.ts';
import { historyForAgent } from './historyForAgent.ts';
import { composeMessage, type Outgoing, type SendOptions } from './outgoing.ts';
import type { Tasks } from './recentTasks.ts';
import { addressOfCrew, type ChatMessage, type ChatSession, endTyping, isReply } from './records.ts';
import { closeReplies, hasWords } from './replies.ts';
import type { Sessions } from './sessions.ts';

/** Hands the user's messages to agents and crews, and stops what came of them. */
export function useSending({ append }: Sessions, tasks: Tasks) {
  const board = useBoardStore();
  /** The newest message of each conversation that is on its way. */
  const underWay = new Map<ChatSession, Promise<unknown>>();

  /** Whether somebody is there who could answer, as far as is known: after a reload, crews may be read before agents. */
  function canSend({ type, agentId, agentIds }: ChatSession): boolean {
    if (!board.isRead && board.agents.length === 0) return true;
    const isConnected = (id: string) =>
      board.agents.some(agent => agent.connected && isSameAgent(agent.id, id));
    return type === 'p2p' ? isConnected(agentId) : agentIds.some(isConnected);
  }

  /**
   * Answers whether the message was taken. One that wasn't leaves the conversation again, with the files that go
   * with it; the text is the caller's to keep.
   */
  async function sendMessage(
    session: ChatSession,
    input: string,
    options: SendOptions = {},
  ): Promise<boolean> {
    const text = input.trim();
    const { files = session.files } = options;
    if ((!text && files.length === 0) || session.type === 'system') return false;
    const outgoing = composeMessage({ type: session.type, files }, text, options);
    const refuse = (msg: string) => {
      session.refusal = t('chat.errors.sendFailed', { msg });
      return false;
    };
    if (outgoing.content.length > MAX_MESSAGE_LENGTH) return refuse(t('failure.tooLong'));
    if (!canSend(session)) return refuse(t('chat.systemMsg.offline'));

    const otherFiles = session.files.filter(file => !files.includes(file));
    if (files.length > 0) setFiles(session, otherFiles);
    Object.assign(session, { refusal: '', lastMessageTime: Date.now(), isTyping: true });
    const message = append(session, { sender: 'user', ...outgoing.shown });
    const request = new AbortController();
    session.request = request;
    const sent = handOver(session, message, outgoing, options.preempt, request.signal);
    underWay.set(session, sent);
    const failure = await sent;
    if (underWay.get(session) === sent) underWay.delete(session);
    if (session.request === request) session.request = null;
    if (!failure) return true;

    session.isTyping = session.request !== null;
    session.messages = session.messages.filter(other => other !== message);
    setFiles(session, [...files, ...session.files]);
    return refuse(failure.message);
  }

  /** Answers why the message wasn't taken. */
  async function handOver(
    session: ChatSession,
    message: ChatMessage,
    outgoing: Outgoing,
    preempt: boolean | undefined,
    signal: AbortSignal,
  ): Promise<Error | null> {
    try {
      const taskId =
        session.type === 'crew'
          ? await sendToCrew(session, message, outgoing)
          : await sendToAgent(session, message, outgoing, { preempt, signal });
      message.taskId = taskId;
      // A crew can only be stopped once it has said which task it is.
      if (signal.aborted) await stopTask(session, taskId);
      // A short turn can be over before its beginning is answered.
      else if (tasks.finished.has(taskId)) session.isTyping = false;
      else {
        session.taskId = taskId ?? null;
        if (session.type === 'p2p' && !tasks.begun.has(taskId)) message.state = 'waiting';
      }
      return null;
    } catch (error) {
      return signal.aborted ? null : (error as Error);
    }
  }

  /** Says something in a crew that reaches it on another way than as a message, such as the input of a job. */
  async function sayInCrew(session: ChatSession, text: string, handOver: () => Promise<unknown>) {
    const message = append(session, { sender: 'user', text });
    session.lastMessageTime = Date.now();
    const words = { content: text, shown: { text, startedAt: message.timestamp } };
    try {
      await tellCrew(session.crewId, handOver, () => words);
    } catch (error) {
      session.messages = session.messages.filter(other => other !== message);
      throw error;
    }
  }

  /** Stops what the user has asked here, running and waiting, and the reply beside which they have said so. */
  async function cancelSend(
    session: ChatSession,
    reply = session.messages.findLast(({ isStreaming, jobId }) => isStreaming && !jobId),
  ): Promise<void> {
    session.request?.abort();
    session.request = null;
    const questions = openQuestions(session);
    const taskIds = new Set([session.taskId, reply?.taskId, ...questions.map(({ taskId }) => taskId)]);
    for (const question of questions) {
      const isReplyTo = (message: ChatMessage) => isReply(message) && message.taskId === question.taskId;
      if (!session.messages.some(message => isReplyTo(message) && hasWords(message)))
        question.state = 'dropped';
    }
    session.taskId = null;
    session.isTyping = false;
    await Promise.all([...taskIds].map(taskId => stopTask(session, taskId)));
  }

  /** Stops a reply that answers no message of the user; of a job the whole run. */
  async function stopWork(session: ChatSession, { taskId, jobId }: ChatMessage): Promise<void> {
    if (jobId) await api.cancelJob(jobId);
    else await stopTask(session, taskId);
  }

  async function stopTask(session: ChatSession, taskId: string | null | undefined): Promise<void> {
    if (!taskId) return;
    tasks.stopped.add(taskId);
    closeReplies(session, { taskId, end: 'cancelled' });
    endTyping(session, taskId);
    await api.cancelChat(taskId).catch(logFailedCancel);
  }

  return {
    canSend,
    sendMessage,
    sayInCrew,
    cancelSend,
    stopWork,
    whenSent: (session: ChatSession) => underWay.get(session),
  };
}

/** The user's messages that are on their way, wait, or whose answer has not ended. */
function openQuestions({ messages }: ChatSession): ChatMessage[] {
  const hasEnded = (taskId?: string) =>
    messages.some(message => message.sender !== 'user' && message.taskId === taskId && !message.isStreaming);
  const isOpen = ({ sender, kind, state, taskId }: ChatMessage) =>
    sender === 'user' && !kind && state !== 'dropped' && taskId && !hasEnded(taskId);
  const newest = messages.findLast(({ sender, kind }) => sender === 'user' && !kind);
  // One that is on its way has no task yet.
  return messages.filter(
    message => isOpen(message) || (message === newest && !message.taskId && !message.id),
  );
}

async function sendToAgent(
  session: ChatSession,
  message: ChatMessage,
  { content, images, shown }: Outgoing,
  { preempt = true, signal }: { preempt?: boolean; signal: AbortSignal },
): Promise<string> {
  const { agentId, id: chatSessionId, messages } = session;
  const contextResetAt = getContextResetAt(chatSessionId);
  // The built-in runtime remembers its conversations.
  const isBuiltIn = /^crewai:/i.test(agentId);
  const history = isBuiltIn ? [] : historyForAgent(messages, contextResetAt);
  const imagePaths = images.map(({ path }) => path);
  const answer = await api.sendMessage(
    { agentId, content, type: 'chat', history, imagePaths, shown, preempt, chatSessionId, contextResetAt },
    // It takes a message at once, and works on it whether or not anybody waits: it is stopped by its task.
    isBuiltIn ? undefined : signal,
  );
  message.id = answer.messageId;
  return answer.taskId;
}

async function sendToCrew(
  { id, crewId }: ChatSession,
  { timestamp: startedAt }: ChatMessage,
  { content, shown }: Outgoing,
): Promise<string | undefined> {
  const { taskId } = await tellCrew(
    crewId,
    () => api.runCrew(crewId, content, id),
    answer => ({ content: shown.text || content, shown: { ...shown, startedAt, taskId: answer?.taskId } }),
  );
  return taskId;
}

interface CrewWords {
  content: string;
  shown: SendMessageBody['shown'];
}

/** What a crew has taken is kept by the page; whoever closes that before the crew has answered has said it all the same. */
async function tellCrew<Answer>(
  crewId: string,
  handOver: () => Promise<Answer>,
  wordsOf: (answer?: Answer) => CrewWords,
): Promise<Answer> {
  const keep = (words: CrewWords, options?: RequestOptions) =>
    api
      .saveMessage({ from: 'dashboard', to: addressOfCrew(crewId), type: 'crew_chat', ...words }, options)
      .catch(error => console.error('[Chat] Failed to store a message:', error));
  const onClose = () => void keep(wordsOf(), { keepalive: true });
  window.addEventListener('pagehide', onClose);
  try {
    const answer = await handOver();
    void keep(wordsOf(answer));
    return answer;
  } finally {
    window.removeEventListener('pagehide', onClose);
  }
}

const logFailedCancel = (error: unknown) => console.error('[Chat] Failed to cancel:', error);
