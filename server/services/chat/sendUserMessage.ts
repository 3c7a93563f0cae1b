import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { runTransaction } from '../../models/db.ts';
import { addMessage, type NewMessage } from '../../models/messageLog.ts';
import type { Acceptance, Attachment, MessageDetails, SendMessageBody } from '../../shared/records/chat.ts';
import { Refusal } from '../../shared/refusal.ts';
import { activeAdapters } from '../adapters/activeAdapters.ts';
import { callbackUrl } from '../adapters/callback.ts';
import type { OutsideAcceptance } from '../adapters/frameworks/index.ts';
import { isForNobody, isWork, send, type TurnMessage } from '../turns/index.ts';
import { recordPlainUser } from './plainChat.ts';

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
 * Hands a message of the user to an agent, and keeps it in the history. What can't be kept is refused: the user would
 * find it gone.
 */
export async function sendUserMessage(
  recipient: Recipient,
  body: SendMessageBody,
): Promise<(Acceptance | OutsideAcceptance) & { messageId: string }> {
  if (isForNobody(recipient.agentId))
    throw new Refusal(410, t('chat.agentDeleted'), { code: 'AGENT_DELETED' });
  const messageId = randomUUID();
  const text = typeof body.content === 'string' ? body.content : JSON.stringify(body.content);
  // Some outside frameworks accept a message when their agent has answered it.
  const timestamp = new Date().toISOString();
  const keep = (taskId?: string) => keepUserMessage(recipient, body, { messageId, taskId, text, timestamp });
  const message = { ...body, content: text };
  if (recipient.isBuiltIn) return { ...(await handOver(recipient, message, { messageId, keep })), messageId };
  const acceptance = await sendOut(recipient, message);
  keep(acceptance.taskId);
  return { ...acceptance, messageId };
}

/** Stores and announces a message for the chat, and for the agent that is to read it. */
function keepUserMessage(
  { agentId, isBuiltIn }: Recipient,
  body: SendMessageBody,
  {
    messageId,
    taskId,
    text,
    timestamp,
  }: { messageId: string; taskId?: string; text: string; timestamp: string },
): void {
  const { agentId: to, content, shown = {}, imagePaths = [], contextResetAt } = body;
  const type = body.type || 'chat';
  const attachments = shown.attachments ?? imagePaths.map(nameImage);
  const details: MessageDetails = {
    ...shown,
    ...(attachments.length > 0 && { attachments }),
    taskId,
    ...(isBuiltIn && { state: 'waiting' }),
  };
  try {
    runTransaction(() => {
      if (isBuiltIn && !isWork(body)) {
        recordPlainUser(agentId, { content: text, imagePaths, messageId, contextResetAt });
      }
      addMessage({ id: messageId, type, from: 'dashboard', to: agentId, content: text, timestamp, details });
      broadcast('message_sent', { messageId, agentId: to, content });
      broadcast('log', { id: messageId, type, from: 'dashboard', to, content, timestamp, details });
    });
  } catch (cause) {
    const reason = (cause as Error).message;
    console.error('[Messages API] Failed to persist sent message:', reason);
    throw new Refusal(507, t('chat.notKept', { reason }), { code: 'NOT_KEPT', cause });
  }
}

/** Keeps a message that the page has handed over by itself, such as the user's to a crew, and tells other pages. */
export function keepMessage(message: NewMessage): void {
  const { type, from, to, content, details } = message;
  const id = randomUUID();
  const timestamp = new Date().toISOString();
  addMessage({ ...message, id, timestamp });
  broadcast('log', { id, type, from, to, content, timestamp, details });
}

const nameImage = (path: string): Attachment => ({ path, name: basename(path), isImage: true });

function handOver(
  { agentId }: Recipient,
  { type = 'chat', content, history = [], imagePaths = [], ...body }: SendMessageBody & { content: string },
  kept: Pick<TurnMessage, 'messageId' | 'keep'>,
): Promise<Acceptance> {
  return send(agentId, {
    type,
    content,
    history,
    imagePaths,
    jobId: body.jobId ?? null,
    turnKind: 'plain_chat',
    preempt: body.preempt !== false,
    chatSessionId: body.chatSessionId ?? null,
    contextResetAt: body.contextResetAt ?? null,
    ...kept,
  });
}

/** Hands a message to an agent of another framework. */
async function sendOut(
  { adapterName, agentId }: Recipient,
  { type = 'chat', content, history = [], imagePaths = [], preempt }: SendMessageBody & { content: string },
): Promise<Acceptance | OutsideAcceptance> {
  const message = { type, content, history, imagePaths, preempt: preempt !== false, callback: callbackUrl() };
  const answer = await activeAdapters.get(adapterName)!.send(agentId, message);
  if (!answer.success) throw new Error(answer.error || t('api.messages.agentFailed'));
  return answer;
}
