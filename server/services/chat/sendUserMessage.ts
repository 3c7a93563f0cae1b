import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { addMessage, type NewMessage } from '../../models/messageLog.ts';
import type { Acceptance, Attachment, MessageDetails, SendMessageBody } from '../../shared/records/chat.ts';
import { activeAdapters } from '../adapters/activeAdapters.ts';
import { callbackUrl } from '../adapters/callback.ts';
import { recordPlainUser } from './plainChat.ts';
import { isAgentBusy, isWaiting, send } from './queue.ts';
import { isWork } from './turnMessage.ts';

/** Whom a message is for, and how it gets there. */
export interface Recipient {
  adapterName: string;
  /** Without the adapter's name. */
  agentId: string;
  /** The agent works in this process, connected or not. */
  isBuiltIn: boolean;
}

/** Reads `<adapter>:<agent>`; a bare agent id belongs to the first adapter that connected. */
export function findRecipient(reference: string): Recipient {
  const colon = reference.indexOf(':');
  const [first = ''] = activeAdapters.keys();
  const adapterName = colon < 0 ? first : reference.slice(0, colon);
  return {
    adapterName,
    agentId: reference.slice(colon + 1),
    isBuiltIn: adapterName.toLowerCase() === 'crewai',
  };
}

/**
 * Hands a message of the user to an agent and, once it is accepted, keeps it in the history: a message is
 * never recorded without having been delivered.
 */
export async function sendUserMessage(
  recipient: Recipient,
  body: SendMessageBody,
): Promise<Acceptance & { messageId: string }> {
  const { agentId } = recipient;
  const messageId = randomUUID();
  const text = typeof body.content === 'string' ? body.content : JSON.stringify(body.content);
  // Asked before the message itself makes the agent busy.
  const startsAtOnce = !isAgentBusy(agentId);
  const acceptance = await deliver(recipient, { ...body, content: text }, messageId);

  const type = body.type || 'chat';
  const timestamp = new Date().toISOString();
  const { taskId } = acceptance;
  const { shown = {}, imagePaths = [] } = body;
  const attachments = shown.attachments ?? imagePaths.map(nameImage);
  const details: MessageDetails = {
    ...shown,
    ...(attachments.length > 0 && { attachments }),
    taskId,
    ...(isWaiting(taskId) && { state: 'waiting' }),
  };
  try {
    addMessage({ id: messageId, type, from: 'dashboard', to: agentId, content: text, timestamp, details });
  } catch (error) {
    console.error('[Messages API] Failed to persist sent message:', (error as Error).message);
  }
  if (recipient.isBuiltIn && !isWork(body)) {
    const { contextResetAt } = body;
    recordPlainUser(agentId, { content: text, imagePaths, messageId, contextResetAt }, { startsAtOnce });
  }
  const { agentId: to, content } = body;
  broadcast('message_sent', { messageId, agentId: to, content });
  broadcast('log', { id: messageId, type, from: 'dashboard', to, content, timestamp });
  return { ...acceptance, messageId };
}

/** Keeps a message that the page has handed over by itself, such as the user's to a crew, and tells other pages. */
export function keepMessage(message: NewMessage): void {
  const { type, from, to, content } = message;
  const id = randomUUID();
  const timestamp = new Date().toISOString();
  addMessage({ ...message, id, timestamp });
  broadcast('log', { id, type, from, to, content, timestamp });
}

const nameImage = (path: string): Attachment => ({ path, name: basename(path), isImage: true });

async function deliver(
  { adapterName, agentId, isBuiltIn }: Recipient,
  { type = 'chat', content, history = [], imagePaths = [], ...body }: SendMessageBody,
  messageId: string,
): Promise<Acceptance> {
  const preempt = body.preempt !== false;
  if (isBuiltIn) {
    return send(agentId, {
      type,
      content,
      history,
      imagePaths,
      jobId: body.jobId ?? null,
      turnKind: 'plain_chat',
      preempt,
      chatSessionId: body.chatSessionId ?? null,
      messageId,
      contextResetAt: body.contextResetAt ?? null,
    });
  }
  const adapter = activeAdapters.get(adapterName)!;
  const callback = callbackUrl();
  const answer = await adapter.send(agentId, { type, content, history, imagePaths, preempt, callback });
  if (!answer.success) throw new Error(answer.error || t('api.messages.agentFailed'));
  return answer;
}
