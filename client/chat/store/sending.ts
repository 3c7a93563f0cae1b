import { bare, isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { getContextResetAt } from './contextResets.ts';
import { explainRefusal } from './failures.ts';
import { historyForAgent } from './historyForAgent.ts';
import type { RecentTasks } from './recentTasks.ts';
import { type ChatMessage, type ChatSession, endTyping, type Quote } from './records.ts';
import { closeReplies } from './replies.ts';
import type { Sessions } from './sessions.ts';

export interface SendOptions {
  /** Whether the agent's running turn is interrupted; a crew's always is. */
  preempt?: boolean;
  quote?: Quote;
  /** What the agent reads instead of the text. */
  actualMessage?: string;
  /** What the conversation shows instead of the text. */
  userVisibleText?: string;
}

/** Hands the user's messages to agents and crews, and stops what came of them. */
export function useSending({ append }: Sessions, finishedTasks: RecentTasks, stoppedTasks: RecentTasks) {
  const board = useBoardStore();

  /** Whether somebody is there who could answer. */
  function canSend({ type, agentId, agentIds }: ChatSession): boolean {
    const isConnected = (id: string) =>
      board.agents.some(agent => agent.connected && isSameAgent(agent.id, id));
    return type === 'p2p' ? isConnected(agentId) : agentIds.some(isConnected);
  }

  async function sendMessage(session: ChatSession, input: string, options: SendOptions = {}): Promise<void> {
    const text = input.trim();
    if (!text || session.type === 'system') return;
    const images = session.pendingImages;
    session.pendingImages = [];
    session.lastMessageTime = Date.now();
    const message = append(session, {
      sender: 'user',
      text: options.userVisibleText ?? text,
      images: images.map(({ url }) => url),
      quote: options.quote,
    });
    if (!canSend(session)) {
      append(session, { sender: 'system', text: t('chat.systemMsg.offline') });
      return;
    }

    const request = new AbortController();
    session.request = request;
    session.isTyping = true;
    const content = options.actualMessage ?? text;
    try {
      const taskId =
        session.type === 'crew'
          ? await sendToCrew(session, [content, ...images.map(mentionFile)].join(' '), message)
          : await sendToAgent(session, content, message, {
              preempt: options.preempt,
              imagePaths: images.map(({ path }) => path),
              signal: request.signal,
            });
      // A crew can only be stopped once it has said which task it is.
      if (request.signal.aborted) await stopTask(session, taskId);
      // A short turn can be over before its beginning is answered.
      else if (finishedTasks.has(taskId)) session.isTyping = false;
      else session.taskId = taskId ?? null;
    } catch (error) {
      if (request.signal.aborted) return;
      session.isTyping = false;
      const text = t('chat.errors.sendFailed', { msg: explainRefusal(error as Error) });
      append(session, { sender: 'system', text });
    } finally {
      if (session.request === request) session.request = null;
    }
  }

  /** Stops the message that is on its way, and all that the agent or crew does. */
  async function cancelSend(session: ChatSession): Promise<void> {
    const taskId = session.taskId ?? session.messages.findLast(message => message.isStreaming)?.taskId;
    session.request?.abort();
    Object.assign(session, { request: null, taskId: null, isTyping: false });
    closeReplies(session);
    append(session, { sender: 'system', text: t('chat.systemMsg.cancelled') });

    await stopTask(session, taskId);
    if (session.type === 'p2p') await api.cancelAgentChat(bare(session.agentId)).catch(logFailedCancel);
  }

  async function stopTask(session: ChatSession, taskId: string | undefined): Promise<void> {
    if (!taskId) return;
    stoppedTasks.add(taskId);
    closeReplies(session, taskId);
    endTyping(session, taskId);
    await api.cancelChat(taskId).catch(logFailedCancel);
  }

  return { canSend, sendMessage, cancelSend };
}

/** How a message names an uploaded file. Crews take no pictures, but their members can open files. */
export const mentionFile = ({ path }: { path: string }) => `[已上传文件: ${path}]`;

async function sendToAgent(
  session: ChatSession,
  content: string,
  message: ChatMessage,
  { preempt = true, imagePaths, signal }: { preempt?: boolean; imagePaths: string[]; signal: AbortSignal },
): Promise<string> {
  const { agentId, id: chatSessionId, messages } = session;
  const contextResetAt = getContextResetAt(chatSessionId);
  // The built-in runtime remembers its conversations.
  const history = /^crewai:/i.test(agentId) ? [] : historyForAgent(messages, contextResetAt);
  const answer = await api.sendMessage(
    { agentId, content, type: 'chat', history, imagePaths, preempt, chatSessionId, contextResetAt },
    signal,
  );
  message.id = answer.messageId;
  return answer.taskId;
}

async function sendToCrew({ id, crewId }: ChatSession, content: string, message: ChatMessage) {
  const { taskId } = await api.runCrew(crewId, content, id);
  const to = crewId.startsWith('crew-') ? crewId : `crew-${crewId}`;
  const record = { from: 'dashboard', to, content: message.text, type: 'crew_chat' };
  api.saveMessage(record).catch(error => console.error('[Chat] Failed to store a message:', error));
  return taskId;
}

const logFailedCancel = (error: unknown) => console.error('[Chat] Failed to cancel:', error);
