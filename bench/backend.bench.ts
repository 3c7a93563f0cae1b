/*
 * Compares the built backend with a bare program: how long each takes from its spawn to its port
 * file, and how much memory it holds at rest. Both are started the same way in one shared data
 * directory, and each is ended before the next begins. The second half asks a separate event
 * server for live events by way of its hub or a bare path. Plain sockets read both, so that
 * receiving costs the same on either side.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { median, report } from './measure.ts';

const BACKEND = join(import.meta.dirname, '..', 'build', 'server.js');
const BARE = join(import.meta.dirname, 'programs', 'bareBackend.mjs');
const EVENT_SERVER = join(import.meta.dirname, 'programs', 'eventServer.ts');

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
const portFile = join(dataDir, '.server-port');

function start(program: string): ChildProcess {
  // A port file left by the program before would end the wait at once and give a start time near
  // 0.
  rmSync(portFile, { force: true });
  return spawn(process.execPath, [program], {
    stdio: 'ignore',
    env: { ...process.env, VANTREL_DATA_DIR: dataDir, VANTREL_ENV: 'production', PORT: '0' },
  });
}

async function end(child: ChildProcess): Promise<void> {
  child.kill();
  // The next program uses the same data directory and port file, so this one has to be gone first.
  await once(child, 'exit');
}

async function untilPortFile(): Promise<void> {
  // Looks about once a millisecond, which is also how exact the start times can be.
  while (!existsSync(portFile)) await sleep(1);
}

async function startTime(program: string): Promise<number> {
  const startedAt = performance.now();
  const child = start(program);
  await untilPortFile();
  const time = performance.now() - startedAt;
  await end(child);
  return time;
}

/** Megabytes that the program holds while nobody uses it. */
async function memoryAtRest(program: string): Promise<number> {
  const child = start(program);
  await untilPortFile();
  // Gives the work that follows a start five seconds to settle before the memory is read.
  await sleep(5000);
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${child.pid}/status`, 'utf8')) ?? [];
  await end(child);
  return Number(kilobytes) / 1000;
}

const times = { ours: [] as number[], bare: [] as number[] };
for (let round = 0; round < 21; round++) {
  times.bare.push(await startTime(BARE));
  times.ours.push(await startTime(BACKEND));
}
report('process start to port file', median(times.ours), median(times.bare), 'ms');
// The memory is read from /proc, which other systems don't offer in this form.
if (process.platform === 'linux') {
  report('memory at rest', await memoryAtRest(BACKEND), await memoryAtRest(BARE), 'MB');
}

/** Events a second that arrive at every one of so many clients. */
async function eventRate(port: string, way: 'hub' | 'bare', clientCount: number): Promise<number> {
  // More clients get fewer events each, which keeps the rounds short: 20,000 for one client,
  // 10,527 for ten and 1,835 for a hundred.
  const eventCount = Math.ceil(200_000 / (clientCount + 9));
  const clients = Array.from({ length: clientCount }, () => connect(Number(port), '127.0.0.1'));
  const path = way === 'hub' ? '/api/events' : '/bare';
  await Promise.all(
    clients.map(async client => {
      // The request is written by hand. The first bytes of the answer show that the server has
      // taken the client on; events sent earlier could miss it, and the count would never be
      // reached.
      client.write(`GET ${path} HTTP/1.1\r\nHost: localhost\r\n\r\n`);
      await once(client, 'data');
    }),
  );
  const startedAt = performance.now();
  // Counting starts before the events are asked for, as a listener added later would miss the
  // first ones.
  const allArrived = Promise.all(clients.map(client => countEvents(client, eventCount)));
  await fetch(`http://127.0.0.1:${port}/send/${way}/${eventCount}`);
  await allArrived;
  const seconds = (performance.now() - startedAt) / 1000;
  for (const client of clients) client.destroy();
  return eventCount / seconds;
}

/** Resolves when so many events have arrived; each holds exactly one "event:" line. */
function countEvents(client: Socket, count: number): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  let missing = count;
  let rest = '';
  client.setEncoding('latin1').on('data', (text: string) => {
    // A chunk can end within the 7 characters of "event: ", so the last 6 are put before the next
    // chunk. They can hold the beginning of a mark but never a whole one, so none is counted
    // twice: "eve" and then "nt: " make one. Latin1 turns each byte into one character, so no
    // character is split either.
    const parts = (rest + text).split('event: ');
    missing -= parts.length - 1;
    rest = parts.at(-1)!.slice(-6);
    if (missing <= 0) resolve();
  });
  return promise;
}

const eventServer = spawn(process.execPath, [EVENT_SERVER], { stdio: ['ignore', 'pipe', 'inherit'] });
/**
 * The first thing the event server prints is its port.
 */
const port = String((await once(eventServer.stdout, 'data'))[0]).trim();
for (const clientCount of [1, 10, 100]) {
  const rates = { hub: [] as number[], bare: [] as number[] };
  for (let round = 0; round < 7; round++) {
    for (const way of ['bare', 'hub'] as const) rates[way].push(await eventRate(port, way, clientCount));
  }
  report(`live events, clients: ${clientCount}`, median(rates.hub), median(rates.bare), 'a second');
}
await end(eventServer);
rmSync(dataDir, { recursive: true });
