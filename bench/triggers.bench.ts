/*
 * Measures whether 200 event triggers slow down live events that concern none of them. It runs the
 * event hub and the hook engine in this process with one connected client, and sends bursts of
 * events with the triggers paused and enabled in turn. The client must be registered with the hub
 * and the engine started before the first burst.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import express from 'express';
import { median, report } from './measure.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
process.env.VANTREL_DATA_DIR = dataDir;
const { broadcast, setupSSE, sseClients } = await import('../server/events/sse.ts');
const { initDb, queryRun } = await import('../server/models/db.ts');
const { loadHooks, registerTrigger, startHookEngine } = await import('../server/services/hooks/index.ts');
const print = console.log;
console.log = () => {};
initDb();

const TRIGGERS = 200;
const EVENTS = 20_000;

const app = express();
setupSSE(app);
const server = app.listen(0, '127.0.0.1');
await new Promise(resolve => server.once('listening', resolve));
const client = connect((server.address() as { port: number }).port, '127.0.0.1');
// A request written by hand is enough to open the event stream; `resume` then throws away what
// arrives, so unread data can't hold up the server.
client.write('GET /api/events HTTP/1.1\r\nHost: bench\r\n\r\n');
client.resume();
// The hub registers the client only when the request arrives, so events sent earlier would reach
// nobody.
while (sseClients.size === 0) await breathe();

/** Live events a second that nobody waits for, with one client. */
async function eventRate(): Promise<number> {
  const startedAt = performance.now();
  for (let sent = 0; sent < EVENTS; sent++) {
    // The triggers wait for `job_updated`, so this event matches none and only the cost of finding
    // that out remains.
    broadcast('step_updated', { stepId: 'step', jobId: 'job', status: 'pending' });
    if (sent % 50 === 0) await breathe();
  }
  // 20,000 events in 500 ms give 40,000 a second.
  return EVENTS / ((performance.now() - startedAt) / 1000);
}

for (let i = 0; i < TRIGGERS; i++) {
  const config = { event: 'job_updated', filters: { jobId: `job-${i}` } };
  registerTrigger(`agent-${i % 20}`, { description: 'D', type: 'event', instruction: 'I', config });
}
// No trigger is meant to fire; if one did, the rejected promise would give it away.
startHookEngine(
  () => Promise.reject(new Error('nobody is to be woken')),
  async () => null,
);
const rates = { paused: [] as number[], enabled: [] as number[] };
for (let round = 0; round < 21; round++) {
  for (const state of ['paused', 'enabled'] as const) {
    // Changes all hooks in the database, and `loadHooks` then takes the new state into the engine.
    // Alternating within each round spreads slow drifts of the machine over both states.
    queryRun('UPDATE hooks SET enabled = ?', [Number(state === 'enabled')]);
    loadHooks();
    rates[state].push(await eventRate());
  }
}
console.log = print;
report(
  `live events beside ${TRIGGERS} triggers on others`,
  median(rates.enabled),
  median(rates.paused),
  'a second',
);
client.destroy();
server.close();
rmSync(dataDir, { recursive: true });
process.exit(0);
