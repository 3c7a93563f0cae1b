/*
 * Runs a backend against a scripted model server and checks which user messages the model gets to
 * hear, and in what order, after kills, a cancel and failed writes. Messages go in through say;
 * the evidence comes from the requests that the model server recorded, from the event stream and
 * from the stored history. The two tests of a full disk open the backend's own SQLite file beside
 * it, add a trigger that makes inserts fail, then drop it and go on with the same backend.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { type ModelServer, startModelServer, wordsOf } from '../../../testing/modelServer.ts';

/** `KILLS=100` tries it for long. */
const KILLS = Number(process.env.KILLS ?? 6);

/** The user's words as the newest request shows them to the model. */
const heard = (model: ModelServer): string[] =>
  model.requests
    .at(-1)!
    .body.messages.filter(({ role }: { role: string }) => role === 'user')
    .map(wordsOf);

/**
 * Opens the event stream before it speaks, so that the end of a quick turn can't slip by, and
 * matches the task id, so that the end of another turn doesn't count.
 */
async function ask(backend: TestBackend, content: string): Promise<void> {
  const events = await backend.events();
  const { taskId } = await say(backend, 'ann', content);
  await events.next('agent_progress', data => data.taskId === taskId && data.type === 'complete');
  events.close();
}

/** How much was said; what was never accepted may be stored all the same. */
let said = 0;

/** Says one thing after another, to be heard now or later, until the backend is gone. */
async function talkUntilKilled(backend: TestBackend, accepted: string[]): Promise<void> {
  for (let n = 0; ; n++) {
    // The counter runs on across restarts, so no two messages share a text; the check for
    // duplicates after the last kill relies on that.
    const content = `message ${++said}`;
    // Preempts at n = 3, 7, 11 and so on, with three waiting messages before each. A call that
    // fails becomes null, which ends the loop as the sign that the backend is gone.
    const answer = await say(backend, 'ann', content, { preempt: n % 4 === 3 }).catch(() => null);
    if (!answer) return;
    expect(answer).toMatchObject({ success: true });
    // Each answer is awaited before the next message, so this list keeps the order in which things
    // were said.
    accepted.push(content);
    await sleep(Math.random() * 30);
  }
}

test(`the agent hears every accepted message, through ${KILLS} kills`, { timeout: 600_000 }, async () => {
  await using model = await startModelServer();
  // The random pause inside the answer lets the kills strike at different points of a turn.
  model.answerAlways(() => [{ text: 'Once' }, { wait: Math.random() * 60 }, { text: ' upon' }]);
  const options = withModel(model, { agents: ['ann'], contextLength: 1_000_000 });
  const first = await startBackend(options);
  const { dataDir } = first;
  const accepted: string[] = [];
  let backend = first;
  try {
    for (let kill = 0; kill < KILLS; kill++) {
      const talking = talkUntilKilled(backend, accepted);
      await sleep(Math.random() * 300);
      // Waiting for the talker too means that the list is complete for this round before the next
      // backend starts.
      await Promise.all([backend.stop('SIGKILL'), talking]);
      // The next backend takes over the data folder that the killed one left, without the
      // preparation of a first start.
      backend = await startBackend({ ...options, dataDir, prepare: undefined });
    }
    model.answerAlways('Yes.');
    await ask(backend, 'Did you hear all?');
    const known = heard(model);
    expect(model.requests.at(-1)!.body.messages.at(-1).content).not.toContain('stopped');
    // One that was stored while the backend died is there too, though its answer never arrived.
    expect(known.filter(content => accepted.includes(content))).toEqual(accepted);
    // Fewer distinct texts than messages would mean that a restart had told the model something
    // twice.
    expect(new Set(known).size).toBe(known.length);
  } finally {
    await backend.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});

test('an agent hears what waited when the user cancelled, in its place', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model, { agents: ['ann'] }));
  const events = await backend.events();
  // The long pause keeps the turn running while two more messages queue up behind it.
  model.answer([{ text: 'Once upon' }, { wait: 15_000 }]);
  await say(backend, 'ann', 'Tell me a story');
  // The cancel must come after this text has arrived, or there would be no half answer to find in
  // the history.
  await events.next('agent_progress', ({ data }) => data.text === 'Once upon');
  await say(backend, 'ann', 'With a fox', { preempt: false });
  await say(backend, 'ann', 'And a hen', { preempt: false });
  await backend.json('/api/crewai/chat/cancel-agent/ann', { method: 'POST' });
  await ask(backend, 'Start again');
  expect(model.requests.at(-1)!.body.messages.slice(1).map(wordsOf)).toEqual([
    'Tell me a story',
    'Once upon',
    'With a fox',
    'And a hen',
    'Start again',
  ]);
});

test('refuses a message that can not be stored, and disturbs nobody with it', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model, { agents: ['ann'] }));
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  // The error of a full disk.
  database.exec(`CREATE TRIGGER full BEFORE INSERT ON message_log
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  expect(await say(backend, 'ann', 'Lost?')).toMatchObject({
    success: false,
    code: 'NOT_KEPT',
    error: expect.stringContaining('database or disk is full'),
  });
  database.exec('DROP TRIGGER full');
  database.close();
  await ask(backend, 'Here?');
  expect(heard(model)).toEqual(['Here?']);
  // The one request is that of the second question, so the refused message never started a turn.
  expect(model.requests).toHaveLength(1);
});

test('stores how a turn has ended once the disk has room again', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model, { agents: ['ann'] }));
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  const events = await backend.events();
  // Waits for the idle status of the given task, which comes even when the answer could not be
  // stored.
  const ended = (taskId: string) =>
    events.next('agent_progress', data => data.taskId === taskId && data.data.status === 'idle');
  const history = async () => (await backend.json('/api/messages/history?agentId=ann')).messages;
  // There is room for the question, but not for what comes of it.
  database.exec(`CREATE TRIGGER full BEFORE INSERT ON message_log WHEN NEW.from_agent = 'ann'
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  model.answer('A first answer.', 'A second answer.');
  await ended((await say(backend, 'ann', 'One?')).taskId);
  // Just the question is there: the trigger stops rows from ann and lets the user's through.
  expect(await history()).toHaveLength(1);
  database.exec('DROP TRIGGER full');
  database.close();
  await ended((await say(backend, 'ann', 'Two?')).taskId);
  const told = (await history()).map((message: any) => message.content);
  // The first answer stands before the second question: it was stored late, yet in its own place.
  expect(told).toEqual(['One?', 'A first answer.', 'Two?', 'A second answer.']);
});
