/*
 * Measures what the backend adds between a chat and its model: the time from a message to the
 * model's request, with 2000 stored messages and with a fresh context, and the time from the
 * model's first token to a reader. The model server calls back into this process, which notes the
 * moment in `askedAt`, so that both ends are read from one clock. That variable is shared, so
 * messages go out one by one, each after the agent is idle again.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { startBackend } from '../testing/backend.ts';
import { answerReview, say, withModel } from '../testing/chat.ts';
import { type ModelAnswer, startModelServer } from '../testing/modelServer.ts';
import { median, report } from './measure.ts';

const STORED_MESSAGES = 2000;
const GATHER_MS = 50;
const THINK_MS = 20;

await using model = await startModelServer();
let askedAt = 0;
model.answerAlways(request => {
  askedAt = performance.now();
  return answerReview(request) ?? 'Yes.';
});
await using backend = await startBackend(withModel(model, { agents: ['new', 'old'] }));
const events = await backend.events();

const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
const insert = db.prepare(
  "INSERT INTO message_log (id, type, from_agent, to_agent, content, timestamp) VALUES (?, 'chat', ?, ?, ?, ?)",
);
// One transaction, so that 2000 rows need one commit.
db.transaction(() => {
  for (let i = 0; i < STORED_MESSAGES; i++) {
    // The two sides take turns: m0 goes to the agent, m1 comes from it. The messages lie a minute
    // apart, from 2000 minutes ago for m0 to one minute ago for m1999.
    const [from, to] = i % 2 ? ['old', 'dashboard'] : ['dashboard', 'old'];
    const timestamp = new Date(Date.now() - (STORED_MESSAGES - i) * 60_000).toISOString();
    insert.run(`m${i}`, from, to, `Message ${i} about tents, their weight and their price.`, timestamp);
  }
})();
db.close();

/** Milliseconds from sending a message until the model is asked. */
async function timeToModel(agentId: string, more: object = {}): Promise<number> {
  const sentAt = performance.now();
  const { taskId } = await say(backend, agentId, 'And the price?', more);
  await events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
  return askedAt - sentAt;
}

// The first message takes over the old history, and has the agent look through it.
await timeToModel('old');
const times = { new: [] as number[], old: [] as number[] };
for (let round = 0; round < 41; round++) {
  // Each message to this agent carries a reset stamped now, so that its earlier rounds don't pile
  // up as history.
  times.new.push(await timeToModel('new', { contextResetAt: new Date().toISOString() }));
  times.old.push(await timeToModel('old'));
}
report(
  `message to model request after ${STORED_MESSAGES} messages`,
  median(times.old),
  median(times.new),
  'ms',
);

const speak = (): ModelAnswer => {
  askedAt = performance.now();
  // The token leaves 20 ms after the request was noted. The 200 ms behind it keep the answer open,
  // so that the token arrives as a piece of its own and not together with the end.
  return [{ wait: THINK_MS }, { text: 'First token' }, { wait: 200 }];
};

/** Milliseconds from the model's first token until the page has it. */
async function tokenLag(): Promise<number> {
  model.answer(speak);
  const { taskId } = await say(backend, 'new', 'Speak');
  await events.next('agent_progress', data => data.taskId === taskId && data.type === 'delta');
  // Takes off the time the model thinks: a token that arrives 95 ms after the request has a lag of
  // 75 ms.
  const lag = performance.now() - askedAt - THINK_MS;
  // The lag is taken already; this only frees the agent for the next round.
  await events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
  return lag;
}

/** The same wait for a reader that is connected to the model itself. */
async function bareLag(): Promise<number> {
  model.answer(speak);
  const answer = await fetch(`${model.baseUrl}/chat/completions`, {
    method: 'POST',
    body: '{"stream":true}',
  });
  let text = '';
  for await (const bytes of answer.body!) {
    // Collects the text, as the token may be split between two chunks.
    text += Buffer.from(bytes).toString();
    if (text.includes('First token')) break;
  }
  // The backend gathers text for this long before it sends it on. Waiting here as well leaves only
  // the remaining difference between the two medians.
  await sleep(GATHER_MS);
  return performance.now() - askedAt - THINK_MS;
}

const lags = { ours: [] as number[], bare: [] as number[] };
for (let round = 0; round < 21; round++) {
  lags.bare.push(await bareLag());
  lags.ours.push(await tokenLag());
}
report(`token to page, ${GATHER_MS} ms of them to gather`, median(lags.ours), median(lags.bare), 'ms');
process.exit();
