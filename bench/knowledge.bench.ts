/*
 * Measures how long the knowledge store takes to search and index, beside the same work done with
 * plain SQL or plain file calls. Everything lives in one temporary data folder that is filled step
 * by step: 100,000 chunks for the searches, then 1,000 documents to index, 1,000 more for the tree
 * and at last a library. The order matters, because each figure depends on what was stored before
 * it. console.log is swapped for a function that does nothing while indexing runs, and put back
 * before the result is printed.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { median, report } from './measure.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
// Has to be set before the imports below, which are dynamic for this reason: static ones would be
// loaded before this line runs.
process.env.VANTREL_DATA_DIR = dataDir;
const { closeVectorStore, DB_PATH, DIM, vectorStore } = await import(
  '../server/services/knowledge/store/index.ts'
);
const { openVectorStore } = await import('../server/services/knowledge/store/open.ts');
const { backfillKbIndex, getDocTree } = await import('../server/services/knowledge/documents/index.ts');
const { createLibrary } = await import('../server/services/knowledge/libraries/index.ts');
const { autoIndexLibrary } = await import('../server/services/knowledge/libraries/indexing/index.ts');
const { rawFile } = await import('../server/services/knowledge/libraries/folder.ts');
const { initDb } = await import('../server/models/db.ts');
const { endEmbeddings } = await import('../server/runtime/embeddings/index.ts');
const print = console.log;
const hush = () => {};

console.log = hush;
initDb();
console.log = print;

const CHUNKS = 100_000;
const WORDS = '仓库 茶叶 销售 季度 增长 报告 合同 客户 产品 会议 warehouse tea quarter growth contract'.split(
  ' ',
);

/**
 * A fixed seed gives the same data on each run. The first draw turns it into 16807, so
 * random(1000) answers 807. The product stays far below 2^53, so no digits are lost, and the seed
 * can't become 0.
 */
let seed = 1;
function random(below: number): number {
  seed = (seed * 16807) % 2147483647;
  return seed % below;
}
/**
 * Values run from -1 to 0.998; a draw of 807 becomes 0.614.
 */
const randomVector = () => Float32Array.from({ length: DIM }, () => random(1000) / 500 - 1);
const randomText = () =>
  Array.from({ length: 100 }, () => WORDS[random(WORDS.length)]).join(random(2) ? '' : ' ');

print(`storing ${CHUNKS} chunks…`);
// Each batch is one entry, and five libraries take turns: the batch from 7000 is entry-7 in
// library-2000. Only the very last chunk names the port, so both keyword searches have a single
// hit and a plain scan can't stop early at its LIMIT.
for (let start = 0; start < CHUNKS; start += 1000) {
  await vectorStore.addChunks(
    Array.from({ length: 1000 }, (_, i) => ({
      id: `${start + i}`,
      library_id: `library-${start % 5000}`,
      entry_id: `entry-${start / 1000}`,
      text: start + i === CHUNKS - 1 ? '最后一块写着鹿特丹港口' : randomText(),
      vector: randomVector(),
    })),
  );
}

/** The median time of a search, and the longest that anything else had to wait meanwhile. */
async function measure(
  what: string,
  search: () => Promise<unknown>,
  sql: string,
  value: unknown,
): Promise<void> {
  // Not timed, so that one-time costs of a first search stay out of the median.
  await search();
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const ours = await times(9, search);
  delay.disable();
  // Opened only once the delay is no longer recorded, so the stall printed below leaves the bare
  // statement out.
  const bare = openVectorStore(DB_PATH);
  const statement = bare.prepare(sql);
  const direct = await times(9, async () => statement.all(value));
  bare.close();
  report(`search by ${what}`, ours, direct, 'ms');
  print(`  longest stall of the event loop: ${(delay.max / 1e6).toFixed(1)} ms`);
}

async function times(runs: number, run: () => Promise<unknown>): Promise<number> {
  const all: number[] = [];
  for (let i = 0; i < runs; i++) {
    const startedAt = performance.now();
    await run();
    all.push(performance.now() - startedAt);
  }
  return median(all);
}

const vector = randomVector();
const NEAREST = 'SELECT rowid, distance FROM chunks_vec_text WHERE embedding MATCH ? AND k = 32';
await measure('vector', () => vectorStore.searchChunks(vector), NEAREST, vector);
const BY_INDEX = 'SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH ? LIMIT 20';
await measure('a long word', () => vectorStore.keywordSearchChunks('鹿特丹港口'), BY_INDEX, '"鹿特丹港口"');
const BY_READING = `SELECT rowid FROM chunks WHERE text LIKE '%' || ? || '%' LIMIT 20`;
await measure('a word of two characters', () => vectorStore.keywordSearchChunks('港口'), BY_READING, '港口');

const docs = join(dataDir, 'docs');
const bodies = Array.from(
  { length: 2000 },
  (_, i) => `# Document ${i}\n\n${randomText()}\n\n${randomText()}\n`,
);
/**
 * i starts at 0 in each slice, so the name adds from: write(1000, 2000) puts the body at i = 25
 * into folder-5/doc-1025.
 */
const write = (from: number, to: number) =>
  bodies.slice(from, to).forEach((body, i) => {
    const dir = join(docs, `folder-${i % 20}`, `doc-${from + i}`);
    mkdirSync(dir, { recursive: true });
    writeFileSync(join(dir, 'README.md'), body);
  });
write(0, 1000);
const files = () =>
  readdirSync(docs).flatMap(folder =>
    readdirSync(join(docs, folder)).map(doc => join(docs, folder, doc, 'README.md')),
  );
const reading = await times(5, async () => files().map(file => readFileSync(file, 'utf8')));
console.log = hush;
const indexing = await times(1, backfillKbIndex);
console.log = print;
report('index 1,000 documents, over reading them', indexing, reading, 'ms');

write(1000, 2000);
// One call off the clock after the second thousand is written, so a first look at the new files
// isn't part of the median.
await getDocTree();
const looking = await times(9, async () => files().map(file => statSync(file)));
report('tree of 2,000 documents, over looking at them', await times(9, getDocTree), looking, 'ms');

const library = createLibrary({ name: 'Bench' }).id;
bodies.slice(0, 1000).forEach((body, i) => {
  writeFileSync(rawFile(library, `${i}.md`), body);
});
const raw = rawFile(library, '.');
const readingRaw = await times(5, async () =>
  readdirSync(raw).map(file => readFileSync(join(raw, file), 'utf8')),
);
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
console.log = hush;
const indexingRaw = await times(1, () => autoIndexLibrary(library));
console.log = print;
report('index 1,000 files of a library, over reading them', indexingRaw, readingRaw, 'ms');
print(`  longest stall of the event loop: ${(delay.max / 1e6).toFixed(1)} ms`);

// gc exists only when Node runs with --expose-gc; without it the figure also holds garbage not yet
// collected.
globalThis.gc?.();
print(`memory afterwards: ${Math.round(process.memoryUsage().rss / 1024 ** 2)} MB`);
await Promise.all([closeVectorStore(), endEmbeddings()]);
rmSync(dataDir, { recursive: true });
process.exit();
