import { isRecord } from '../../../shared/isRecord.ts';
import { afterName, type Route, readMention } from '../mentions.ts';
import { refusal } from '../refusals.ts';
import type { FeishuSettings } from './state.ts';

/** A message as the event stream tells of it. */
export interface FeishuMessage {
  messageId: string;
  chatId: string;
  senderId: string | null;
  senderName?: string;
  chatName?: string;
  chatType: string;
  messageType: string;
  content: string;
  createTime: string | null;
}

export function readEvent(event: unknown): FeishuMessage {
  const { chat_id, chatId = chat_id, ...rest } = isRecord(event) ? event : {};
  const either = (snake: string, camel: string) => (rest[snake] ?? rest[camel] ?? null) as string | null;
  const messageId = either('message_id', 'messageId');
  if (!messageId || !chatId) throw refusal('feishuEventWithoutIds');
  return {
    messageId: String(messageId),
    chatId: String(chatId),
    senderId: either('sender_id', 'senderId'),
    senderName: either('sender_name', 'senderName') ?? undefined,
    chatName: either('chat_name', 'chatName') ?? undefined,
    chatType: either('chat_type', 'chatType') ?? 'p2p',
    messageType: either('message_type', 'messageType') ?? 'text',
    content: typeof rest.content === 'string' ? rest.content : '',
    createTime: either('create_time', 'createTime'),
  };
}

/** Whom a message is for: who is named in it, or else whom the chat last spoke to. */
export function routeMessage(text: string, chatId: string, settings: FeishuSettings): Route {
  const mention = readMention(text, settings.agents);
  if (mention) return { ...mention, isNamed: true };
  const bound = settings.bindings[chatId];
  const agentId = (typeof bound === 'object' ? bound?.agentId : bound) || settings.defaultAgentId;
  return { agentId, text: text.trim(), isNamed: false };
}

/** What the bot is called in a message that names it; null in others. */
export function botNameIn(event: unknown, botId: string | null): string | null {
  const mentions = isRecord(event) && Array.isArray(event.mentions) ? event.mentions.filter(isRecord) : [];
  // The platform itself has an id of each kind there.
  const bot = mentions.find(({ id }) => botId && (isRecord(id) ? id.open_id : id) === botId);
  return bot ? String(bot.name ?? '') : null;
}

/** In groups a message reaches the bot when it names it, which comes before the agent's name. */
export function withoutBotName({ content }: FeishuMessage, botName: string | null): string {
  const text = content.trim();
  return afterName(text, botName ?? '') ?? text;
}
