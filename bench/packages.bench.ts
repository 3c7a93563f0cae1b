/*
 * Times how long a knowledge library of about 1 GB takes to be packed into one file and to be
 * imported over itself, each beside plain deflate or inflate of as much data. It first fills a
 * temporary data directory with random files, their database entries and their chunks. `measure`
 * wraps each of the two runs and keeps searching the same store meanwhile, which shows what the
 * work costs everyone else in the process. The import needs the file that the export wrote, so the
 * order is fixed.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { pipeline } from 'node:stream/promises';
import { createDeflateRaw, createInflateRaw } from 'node:zlib';
import { report } from './measure.ts';

// The library of a whole company: out of one workbench, and over itself again.

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
process.env.VANTREL_DATA_DIR = dataDir;
const { closeVectorStore, DIM, vectorStore } = await import('../server/services/knowledge/store/index.ts');
const { importLibraryFromFile, packLibrary } = await import('../server/services/knowledge/packages/index.ts');
const { createLibrary } = await import('../server/services/knowledge/libraries/index.ts');
const { rawFile, storedPath } = await import('../server/services/knowledge/libraries/folder.ts');
const { initDb, runTransaction } = await import('../server/models/db.ts');
const { upsertEntry } = await import('../server/models/libraries.ts');

const FILES = 200;
const CHUNKS_OF_FILE = 100;
/**
 * 1024³ / 200 is 5,368,709.12, which `| 0` cuts to whole bytes; this works only for results below
 * 2³¹.
 */
const BYTES_OF_FILE = (1024 ** 3 / FILES) | 0;

console.warn = () => {};
const print = console.log;
// Silences the server modules; progress goes through `print`, and `show` lifts the silence for its
// own line.
console.log = () => {};
initDb();
mkdirSync(join(dataDir, 'uploads'), { recursive: true });
const { id } = createLibrary({ name: 'Large' });
print(`storing ${FILES * CHUNKS_OF_FILE} chunks and 1 GB…`);
const now = new Date(Date.now() + 3_600_000).toISOString();
for (let file = 0; file < FILES; file++) {
  const path = rawFile(id, `${file}.txt`);
  // Random bytes hardly shrink when deflated, so the archive stays about as large as the files and
  // the disk gets the full load.
  writeFileSync(path, randomBytes(BYTES_OF_FILE));
  const entry_id = randomUUID();
  const source_path = storedPath(path);
  runTransaction(() =>
    upsertEntry({
      id: entry_id,
      library_id: id,
      source_path,
      extracted_path: null,
      content_summary: 'text '.repeat(100),
      metadata_json: JSON.stringify({ filename: `${file}.txt`, media_type: 'text' }),
      batch_id: 'batch-1',
      created_at: now,
      updated_at: now,
    }),
  );
  // Each text contains "pears", the word that `measure` searches for, so the search has all 20,000
  // chunks as candidates.
  await vectorStore.addChunks(
    Array.from({ length: CHUNKS_OF_FILE }, (_, index) => ({
      id: randomUUID(),
      library_id: id,
      entry_id,
      source_path,
      text: `第 ${index} 段 tea and pears ${randomBytes(300).toString('hex')}`,
      vector: Float32Array.from({ length: DIM }, () => Math.random() - 0.5),
    })),
  );
}

/** The time that something takes in ms, while it says how long others had to wait, and how much memory there was. */
async function measure(what: string, work: () => Promise<unknown>): Promise<number> {
  // Samples the event loop about every millisecond; its figures are in nanoseconds, hence the
  // division by 1e6 below.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  let memory = process.memoryUsage().rss;
  let longestSearch = 0;
  let isDone = false;
  // Memory is sampled every 20 ms, so a shorter peak, or one during a stall of the event loop, can
  // go unseen.
  const watch = setInterval(() => {
    memory = Math.max(memory, process.memoryUsage().rss);
  }, 20);
  // One search at a time with 20 ms between them. A search held up by the work counts with its
  // whole waiting time.
  const searching = (async () => {
    while (!isDone) {
      const startedAt = performance.now();
      await vectorStore.keywordSearchChunks('pears', { libraryId: id, limit: 5 });
      longestSearch = Math.max(longestSearch, performance.now() - startedAt);
      await new Promise(resolve => setTimeout(resolve, 20));
    }
  })();
  const before = process.memoryUsage().rss;
  delay.enable();
  const startedAt = performance.now();
  await work();
  // Taken before the last search is awaited, so the end of the search loop doesn't count as
  // working time.
  const time = performance.now() - startedAt;
  delay.disable();
  // The loop looks at this flag only between searches; awaiting it afterwards lets a running
  // search finish and enter `longestSearch`.
  isDone = true;
  await searching;
  clearInterval(watch);
  const mb = (bytes: number) => `${Math.round(bytes / 1e6)} MB`;
  print(
    `  ${what}: longest stall ${(delay.max / 1e6).toFixed(0)} ms, longest search ${longestSearch.toFixed(0)} ms, memory ${mb(before)} to ${mb(memory)}`,
  );
  return time;
}

const hush = console.log;
const show = (...figures: Parameters<typeof report>) => {
  console.log = print;
  report(...figures);
  console.log = hush;
};

const file = join(dataDir, 'large.vnxlib');
/**
 * The time ends when the file is written, not when `packLibrary` hands over its stream.
 */
const out = await measure('out', async () =>
  pipeline((await packLibrary(id)).archive, createWriteStream(file)),
);
const plain = join(dataDir, 'plain');
const startedAt = performance.now();
// The baseline deflates the same files one by one and appends each result to a single file.
for (let index = 0; index < FILES; index++) {
  await pipeline(
    createReadStream(rawFile(id, `${index}.txt`)),
    createDeflateRaw({ level: 6 }),
    createWriteStream(plain, { flags: 'a' }),
  );
}
show('a library of 1 GB out', out, performance.now() - startedAt, 'ms');
print(`  ${Math.round(statSync(file).size / 1e6)} MB`);

const back = await measure('in', () => importLibraryFromFile(file, { conflict: 'overwrite' }));
const readAt = performance.now();
const unpacked = join(dataDir, 'unpacked');
writeFileSync(plain, '');
// The files are all of one size, so inflating one of them 200 times yields as many bytes as the
// whole library.
await pipeline(
  createReadStream(rawFile(id, '0.txt')),
  createDeflateRaw({ level: 6 }),
  createWriteStream(plain),
);
for (let index = 0; index < FILES; index++)
  await pipeline(createReadStream(plain), createInflateRaw(), createWriteStream(unpacked, { flags: 'a' }));
show('and in', back, performance.now() - readAt, 'ms');

await closeVectorStore();
// What goes on after the answer writes no more then.
process.on('exit', () => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
// Runs the exit handler above, which can do synchronous work only and therefore deletes with
// `rmSync`.
process.exit();
