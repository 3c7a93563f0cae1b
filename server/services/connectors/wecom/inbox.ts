import { createHash } from 'node:crypto';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import { tellWhy } from '../delivery/hints.ts';
import type { DeliveryQueue } from '../delivery/queue.ts';
import { newRecord } from '../delivery/records.ts';
import { afterName, type Route, readMention } from '../mentions.ts';
import type { WecomMessage } from './commands.ts';
import { isEcho } from './echoes.ts';
import type { WecomSession, WecomState } from './state.ts';

/** Hands a message to the agent it is meant for, once, however often the history has it. */
export function takeMessage(
  { state, agents, delivery }: { state: WecomState; agents: ConnectorAgents; delivery: DeliveryQueue },
  { id: chatId, notBefore, name, type }: WecomSession,
  message: WecomMessage,
  wasSaidBefore = false,
): void {
  const key = messageKey(chatId, message);
  if (delivery.knows(key)) return;
  const text = message.msg_type === 'text' ? String(message.text?.content ?? '').trim() : '';
  const isOld = wasSaidBefore || Boolean(message.send_time && message.send_time < notBefore);
  if (isOld || !text || isEcho(state, chatId, text)) {
    delivery.rememberProcessed(key);
    return;
  }
  // In groups people talk to each other, and to other bots.
  const isForBot = type === 'single' || namesBot(state, chatId, text);
  const route = routeMessage(state, agents, chatId, text);
  const { agentId, text: question } = route;
  const senderId = message.userid ?? null;
  const chatName = name === chatId ? undefined : name;
  // A chat with one person has the name of that person.
  const names = type === 'single' ? { senderName: chatName } : { chatName, isGroup: true };
  const origin = { senderId, chatId, ...names };
  if (agentId && agents[agentId] && question) {
    delivery.add(key, newRecord({ ...origin, agentId, text: question }));
  } else if (isForBot) {
    tellWhy(delivery, { key, origin, route, agents });
  } else {
    delivery.rememberProcessed(key);
  }
}

/** Whom a message is for: who is named in it, or else whom the chat last spoke to. */
function routeMessage(state: WecomState, agents: ConnectorAgents, chatId: string, text: string): Route {
  const said = withoutBotName(state, agents, chatId, text);
  const mention = readMention(said, agents);
  if (!mention) return { agentId: state.bindings[chatId]?.agentId ?? null, text: said, isNamed: false };
  const { agentId } = mention;
  if (agentId) state.bindings[chatId] = { agentId, updatedAt: new Date().toISOString() };
  return { ...mention, isNamed: true };
}

/** Whether a message mentions the bot by a name that is known from the group. */
function namesBot({ botNames }: WecomState, chatId: string, text: string): boolean {
  const mentions = [...text.matchAll(/@/g)].map(({ index }) => text.slice(index));
  return knownNames(botNames[chatId]).some(name => mentions.some(said => afterName(said, name) !== null));
}

const knownNames = (names: string | string[] = []) => [names].flat();

/**
 * In groups a message reaches the bot when it begins with the bot's own name, which the platform doesn't tell: it is
 * what is mentioned right before an agent. Some of what stands there may belong to a sentence, as in "@Helper please ask
 * @Coder": names that are known already win over longer ones, and of such a long one the first word counts.
 */
function withoutBotName(state: WecomState, agents: ConnectorAgents, chatId: string, text: string): string {
  if (!text.startsWith('@') || readMention(text, agents)?.agentId) return text;
  const names = knownNames(state.botNames[chatId]).sort((a, b) => a.length - b.length);
  const afterBot = (known: string[]) => known.map(name => afterName(text, name)).find(rest => rest !== null);
  const rest = afterBot(names);
  if (rest !== undefined) return rest;
  for (const { index } of text.matchAll(/(?<=\s)@/g)) {
    if (!readMention(text.slice(index), agents)?.agentId) continue;
    const name = text.slice(0, index).split('@').at(-1)!.trim();
    if (!isName(name)) break;
    state.botNames[chatId] = [...names, name];
    return text.slice(index);
  }
  return afterBot(names.map(name => name.split(' ')[0]!)) ?? text;
}

/** Not the beginning of a sentence to somebody else. */
const isName = (text: string) =>
  text.length <= 40 && /^[^\s,，.。:：!！?？]+(?: [^\s,，.。:：!！?？]+){0,2}$/.test(text);

/** The same for the same message, whichever reading of the history has it. */
function messageKey(chatId: string, message: WecomMessage): string {
  const { send_time = '', userid = '', msg_type = '', text, mixed = null } = message;
  const media = ['image', 'file', 'voice', 'video'].map(
    kind => (message[kind] as { media_id?: string } | undefined)?.media_id ?? '',
  );
  const identity = [chatId, send_time, userid, msg_type, text?.content ?? '', ...media, mixed];
  return `wecom:${createHash('sha256').update(JSON.stringify(identity)).digest('hex')}`;
}
