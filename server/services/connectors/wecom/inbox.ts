import { createHash } from 'node:crypto';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import type { DeliveryQueue } from '../delivery/queue.ts';
import { newRecord } from '../delivery/records.ts';
import { afterName, type Mention, readMention } from '../mentions.ts';
import type { WecomMessage } from './commands.ts';
import { isEcho } from './echoes.ts';
import type { WecomSession, WecomState } from './state.ts';

/** Agents' names in messages, whatever their letters' case. */
const FOLDED = { ignoreCase: true };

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
  const isForUs = !isOld && text !== '' && !isEcho(state, chatId, text);
  const { agentId, text: question } = isForUs ? route(state, agents, chatId, text) : NOBODY;
  if (!agentId || !agents[agentId] || !question) {
    delivery.rememberProcessed(key);
    return;
  }
  const senderId = message.userid ?? null;
  const chatName = name === chatId ? undefined : name;
  // A chat with one person has the name of that person.
  const names = type === 'single' ? { senderName: chatName } : { chatName, isGroup: true };
  delivery.add(key, newRecord({ senderId, chatId, ...names, agentId, text: question }));
}

const NOBODY: Mention = { agentId: null, text: '' };

/** Whom a message is for: who is named in it, or else whom the chat last spoke to. */
function route(state: WecomState, agents: ConnectorAgents, chatId: string, text: string): Mention {
  const said = withoutBotName(state, agents, chatId, text);
  const mention = readMention(said, agents, FOLDED);
  if (!mention) return { agentId: state.bindings[chatId]?.agentId ?? null, text: said };
  const { agentId } = mention;
  if (agentId) state.bindings[chatId] = { agentId, updatedAt: new Date().toISOString() };
  return mention;
}

/**
 * In groups a message reaches the bot when it begins with the bot's own name, which the platform doesn't tell: it is
 * what is mentioned right before an agent. Some of what stands there may belong to a sentence, as in "@Helper please ask
 * @Coder": names that are known already win over longer ones, and of such a long one the first word counts.
 */
function withoutBotName(state: WecomState, agents: ConnectorAgents, chatId: string, text: string): string {
  if (!text.startsWith('@') || readMention(text, agents, FOLDED)?.agentId) return text;
  const names = [state.botNames[chatId] ?? []].flat().sort((a, b) => a.length - b.length);
  const afterBot = (known: string[]) => known.map(name => afterName(text, name)).find(rest => rest !== null);
  const rest = afterBot(names);
  if (rest !== undefined) return rest;
  for (const { index } of text.matchAll(/(?<=\s)@/g)) {
    if (!readMention(text.slice(index), agents, FOLDED)?.agentId) continue;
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
