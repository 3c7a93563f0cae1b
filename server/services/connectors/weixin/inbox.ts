/*
 * Decides which received messages enter the queue, and in which lane, and mends the queue from
 * stored tasks. Both functions change the given state in place and leave saving to the caller. A
 * message's id is its key in `pending`, `tasks` and `deadLetters`, and `processed` lists such keys
 * too, which is how repeats are noticed.
 */
import { contactOf } from './delivery.ts';
import type {
  WeixinCredentials,
  WeixinMessage,
  WeixinRecord,
  WeixinSettings,
  WeixinState,
} from './records.ts';
import { routeMessage, textOf } from './router.ts';

/** Puts a message into its lane, once: who may not write here, and what says nothing, gets no answer. */
export function admitMessage(
  state: WeixinState,
  { agents, allowFrom }: WeixinSettings,
  credentials: WeixinCredentials,
  message: WeixinMessage,
): void {
  const key = String(message.message_id ?? '');
  const isKnown = key in state.pending || key in state.deadLetters || state.processed.includes(key);
  // A message without an id has an empty key and couldn't be told from a repeat, so it is dropped,
  // as are group messages.
  if (!key || isKnown || message.group_id) return;
  const sender = message.from_user_id;
  // A list replaces the default instead of adding to it: with entries in `allowFrom`, the user who
  // logged in must be listed too.
  const isAllowed = allowFrom.length > 0 ? allowFrom.includes(sender) : sender === credentials.ilink_user_id;
  const text = textOf(message);
  if (!isAllowed || !text) return;

  const contact = contactOf(credentials, message);
  if (message.context_token) state.contexts[contact] = message.context_token;
  const route = routeMessage(text, agents, state.bindings[contact]?.agentId);
  const isNamed = 'isNamed' in route ? route.isNamed : Boolean(route.agentId);
  // Remembered for the contact, so later messages that name no agent are routed with this one.
  if (isNamed) state.bindings[contact] = { agentId: route.agentId! };
  // For contact `c`, a ready reply goes to lane `c:local` and a text for agent `a` to `c:a`.
  const own =
    'reply' in route
      ? { lane: `${contact}:local`, reply: route.reply, sentClientIds: [] }
      : { lane: `${contact}:${route.agentId}`, agentId: route.agentId, text: route.text };
  state.pending[key] = { ...newRecord(message, ++state.nextSeq), ...own };
}

const newRecord = (message: WeixinMessage, seq: number): Omit<WeixinRecord, 'lane'> => ({
  message,
  seq,
  attempts: 0,
  lastError: null,
  blocked: false,
  queuedAt: new Date().toISOString(),
  nextRetryAt: null,
  expectsWord: true,
});

/** Completes what an earlier version has stored, and takes up tasks whose record a failed write has lost. */
export function recoverRecords(state: WeixinState, credentials: WeixinCredentials): void {
  // A record that is already processed would otherwise be handled a second time.
  for (const key of Object.keys(state.pending)) if (state.processed.includes(key)) delete state.pending[key];
  for (const [key, task] of Object.entries(state.tasks)) {
    const isKnown = key in state.pending || key in state.deadLetters || state.processed.includes(key);
    if (isKnown || !task.taskId) continue;
    const { lane, agentId, text, message } = task;
    state.pending[key] = { ...newRecord(message, ++state.nextSeq), lane, agentId, text, recovered: true };
  }
  for (const [key, record] of Object.entries(state.pending)) {
    // The stored task goes before the record, and the contact's binding fills in when neither has
    // an agent. The assignments below only fill gaps, so values that are present stay.
    const { agentId = state.bindings[contactOf(credentials, record.message)]?.agentId, text } =
      state.tasks[key] ?? record;
    record.agentId ??= agentId;
    record.text ??= text ?? textOf(record.message);
    record.lane ??= `${contactOf(credentials, record.message)}:${agentId}`;
    record.seq ??= ++state.nextSeq;
    record.queuedAt ??= new Date().toISOString();
  }
}
