/*
 * Sets the backend's work on apps that bring a program beside the same work done with plain Node:
 * spawning the script, and deflating or inflating the files in streams. The parts build on one
 * another. The app is created first, its program is started and stopped in turns, then its folder
 * is filled with data, the export writes an archive, and the import reads that archive back.
 * During export and import, `measure` also watches how the backend answers others.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  openAsBlob,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { createDeflateRaw, createInflateRaw } from 'node:zlib';
import { startBackend } from '../testing/backend.ts';
import { median, report } from './measure.ts';

// How fast the programs of an app start, and how an app of 500 MB leaves one workbench and comes to another.

const STARTS = 15;
const FILES = 50;
/**
 * 50 files of 10,000,000 bytes make the 500 MB.
 */
const BYTES_OF_FILE = 10_000_000;

const env = { VANTREL_APP_PLATFORM: 'darwin-arm64' };
const backend = await startBackend({ env });
const packages = { 'darwin-arm64': { entry: 'server.js' } };
const runtime = { primary: 'web', processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] };
/**
 * The port comes from the environment, so the bare spawn can run the very file that the backend
 * has put into the app's folder.
 */
const source = `require('node:http').createServer((req, res) => res.end()).listen(process.env.PORT, '127.0.0.1');`;
const body = {
  title: 'Large',
  ui: { type: 'composed' },
  runtime,
  runtimeFiles: { 'runtime/server.js': source },
};
const { id } = await backend.json('/api/apps', { body });
const folder = join(backend.dataDir, 'app-data', id, 'runtime');

const ours: number[] = [];
// `<=` makes 16 rounds; the report drops the first and takes the median of 15.
for (let count = 0; count <= STARTS; count++) {
  const startedAt = performance.now();
  await backend.json(`/api/apps/${id}/runtime/ensure`, { body: {} });
  ours.push(performance.now() - startedAt);
  // Stopping is not timed, but without it the next `ensure` would find the program running and
  // measure no start.
  await backend.json(`/api/apps/${id}/runtime/stop`, { body: {} });
}
const bare: number[] = [];
for (let count = 0; count <= STARTS; count++) {
  const startedAt = performance.now();
  const port = await freePort();
  const child = spawn(process.execPath, [join(folder, 'server.js')], { env: { PORT: String(port) } });
  // A refused connection becomes null and is tried again after 2 ms, so the time ends with the
  // first answer of any status.
  while (!(await fetch(`http://127.0.0.1:${port}`).catch(() => null))) await sleep(2);
  bare.push(performance.now() - startedAt);
  child.kill();
}
// The first one loads what all others use.
report('start of a program', median(ours.slice(1)), median(bare.slice(1)), 'ms');

/**
 * Listening on 0 has the system choose a port. It resolves only once the server is closed, since
 * the child could not bind the port before.
 */
function freePort(): Promise<number> {
  return new Promise(resolve => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });
}

mkdirSync(join(folder, 'data'));
const files = Array.from({ length: FILES }, (_, index) => join(folder, 'data', `${index}.bin`));
// Random bytes hardly shrink, so the archive stays about as large as the files in it.
for (const file of files) writeFileSync(file, randomBytes(BYTES_OF_FILE));

/** The time that something takes in ms; it says how long others had to wait meanwhile, and how much memory there was. */
async function measure(what: string, work: () => Promise<unknown>): Promise<number> {
  let [stall, memory, isDone] = [0, 0, false];
  // Runs beside the work and asks for the backend's health again 5 ms after each answer. A request
  // that has to queue behind other work takes longer, and the slowest one is the stall.
  const watching = (async () => {
    while (!isDone) {
      const askedAt = performance.now();
      await backend.json('/health/startup');
      stall = Math.max(stall, performance.now() - askedAt);
      // /proc is there on Linux only. VmRSS counts in kB: 512000 gives 512 MB.
      const [, kilobytes] =
        /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${backend.process.pid}/status`, 'utf8')) ?? [];
      memory = Math.max(memory, Number(kilobytes) / 1000);
      await sleep(5);
    }
  })();
  const startedAt = performance.now();
  await work();
  const time = performance.now() - startedAt;
  // The time is taken already, so waiting for the last question adds nothing to it, while a stall
  // that this question is still in does count.
  isDone = true;
  await watching;
  console.log(`  ${what}: longest stall ${stall.toFixed(0)} ms, memory ${memory.toFixed(0)} MB`);
  return time;
}

const file = join(backend.dataDir, 'large.vnxapp');
const out = await measure('out', async () => {
  const response = await backend.request(`/api/apps/${id}/export`, { body: {} });
  // Streams to the disk, so that this process never holds the whole archive.
  await pipeline(Readable.fromWeb(response.body as never), createWriteStream(file));
});
const plain = join(backend.dataDir, 'plain');
let startedAt = performance.now();
// The flag 'a' appends, so the 50 compressed files end up in one, one behind the other.
for (const path of files) {
  await pipeline(
    createReadStream(path),
    createDeflateRaw({ level: 6 }),
    createWriteStream(plain, { flags: 'a' }),
  );
}
report(`an app of ${Math.round(statSync(file).size / 1e6)} MB out`, out, performance.now() - startedAt, 'ms');

const back = await measure('in', async () => {
  const form = new FormData();
  // The blob is backed by the file on disk, so the archive need not be read into memory first.
  form.set('file', await openAsBlob(file), 'large.vnxapp');
  const { tmpDir } = await backend.json('/api/apps/import', { method: 'POST', body: form });
  // The app was never deleted, so the import meets its own original and has to be told to
  // overwrite it.
  const choices = { conflict: 'overwrite', verify: false };
  const answer = await backend.json('/api/apps/import/confirm', { body: { tmpDir, choices } });
  // A failed import can come back as an ordinary answer; without this check its time would be
  // reported like that of a good one.
  if (!answer.success) throw new Error(answer.error);
});
const [first = ''] = files;
// Written anew with a single compressed file, because inflating ends with the first deflate stream
// and would skip the 49 behind it. The loop below inflates this one 50 times, which again makes
// 500 MB.
await pipeline(createReadStream(first), createDeflateRaw({ level: 6 }), createWriteStream(plain));
startedAt = performance.now();
for (const path of files) {
  await pipeline(createReadStream(plain), createInflateRaw(), createWriteStream(`${path}.new`));
}
report('and in', back, performance.now() - startedAt, 'ms');
await backend[Symbol.asyncDispose]();
