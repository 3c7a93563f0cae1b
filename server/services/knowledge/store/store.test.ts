/*
 * Runs the vector store against real SQLite files, so that its SQL, the sqlite-vec tables and the
 * word index are tested together. A new store is opened in a temporary folder before each test and
 * kept in the shared `db`. Tests that need another file close it and put the newly opened store in
 * its place, which the cleanup then closes before the folder goes. Small builders make chunks and
 * memories whose vectors point in known directions, so that expected scores can be worked out by
 * hand.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { load } from 'sqlite-vec';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  addChunks,
  deleteChunksByEntry,
  deleteOrphanChunks,
  deleteOtherChunks,
  entryStates,
  replaceChunks,
} from './chunks.ts';
import { forgetWords, hasDeletedWords } from './forgetWords.ts';
import { addMemory, deleteMemories, recallMemories } from './memories.ts';
import { openVectorStore, renewVectorStore } from './open.ts';
import { type ChunkRow, DIM, EMBED_VERSION, type MemoryRow } from './records.ts';
import { getEntryVector, keywordSearchChunks, searchChunks, searchChunksScoped } from './search.ts';
import { exchangeWaiting, exportChunksByLibrary, importChunks } from './transfer.ts';
import {
  chunkEntriesWithPoisonNorm,
  compactChunksVecIfNeeded,
  memoriesNeedingHeal,
  reembedChunkText,
  triageEntryForHeal,
} from './upkeep.ts';

let folder: string;
let db: Database.Database;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vectors-'));
  db = openVectorStore(join(folder, 'vectors.db'));
});
afterEach(() => {
  db.close();
  rmSync(folder, { recursive: true });
});

/** A vector that points in one of 512 directions, and a little in the next. */
function vector(direction: number, lean = 0): Float32Array {
  // The array starts as zeros, so `vector(0, 1)` has the length √2 and a cosine of 1/√2 to
  // `vector(0)`, while two directions that aren't neighbours have a cosine of 0.
  const numbers = new Float32Array(DIM);
  numbers[direction] = 1;
  numbers[direction + 1] = lean;
  return numbers;
}

/**
 * Counts on through all tests of the file. It also picks the default direction of a chunk, so it
 * must stay below DIM: writes past the end of a typed array are ignored and would leave a vector
 * of zeros.
 */
let lastId = 0;
const chunk = (entry_id: string, text: string, more: Partial<ChunkRow> = {}): ChunkRow => ({
  id: `chunk-${++lastId}`,
  library_id: 'lib',
  entry_id,
  text,
  vector: vector(lastId),
  ...more,
});
/**
 * Unlike chunks, memories all point in direction 0 by default, so a test that compares nearness
 * has to give vectors of its own.
 */
const memory = (more: Partial<MemoryRow>): MemoryRow => ({
  id: `memory-${++lastId}`,
  agent_id: 'agent-1',
  content: 'text',
  scope: '/agent/agent-1/chat',
  created_at: new Date().toISOString(),
  last_accessed: new Date().toISOString(),
  vector: vector(0),
  ...more,
});
const texts = (hits: { text: string }[]) => hits.map(hit => hit.text);

test('finds the nearest chunks of one library, however large the others are', () => {
  // These 50 lie closer to the query than the chunk `near` does. If the library were filtered only
  // after the nearest had been taken, they would crowd it out.
  addChunks(
    db,
    Array.from({ length: 50 }, (_, i) =>
      chunk('other', `other ${i}`, { library_id: 'big', vector: vector(0, i / 100) }),
    ),
  );
  addChunks(db, [
    chunk('a', 'near', { vector: vector(0, 1) }),
    chunk('b', 'far', { vector: vector(7) }),
    chunk('c', 'picture', { vector: vector(0), media_type: 'image' }),
  ]);
  const hits = searchChunks(db, vector(0), { libraryId: 'lib' });
  expect(texts(hits)).toEqual(['near', 'far']);
  // `near` is (1, 1) against (1, 0), which gives 1/√2 ≈ 0.71; `far` is at a right angle and still
  // counts as a hit, with 0.
  expect(hits.map(hit => hit.score?.toFixed(2))).toEqual(['0.71', '0.00']);
  expect(texts(searchChunks(db, vector(0), { libraryId: 'lib', channel: 'image' }))).toEqual(['picture']);
  // The 50 chunks of the big library and the two texts of the small one; the picture is in another
  // channel. The limit is also above the 4096 neighbours that sqlite-vec allows in one query.
  expect(searchChunks(db, vector(0), { limit: 5000 })).toHaveLength(52);
  expect(
    texts(searchChunksScoped(db, vector(7), { libraryId: 'lib', entryIds: ['a', 'b'], limit: 1 })),
  ).toEqual(['far']);
});

test.each([
  ['a long word', '季度财务', ['a']],
  ['a Chinese word of two characters', '财务', ['a', 'b']],
  ['another case', 'REPORT', ['b']],
  ['quotes and operators as they are', 'say "no" OR', ['c']],
  ['signs that stand for others in patterns', '%', ['d']],
  ['letters that are stored apart from their accents', 'übersicht', ['e']],
  ['two of them', 'Üb', ['e']],
  ['nothing', '', []],
])('finds by words: %s', (_what, query, expected) => {
  // The first chunk has no vector and must be found all the same: searching by words doesn't
  // depend on embeddings. The last is stored with its accent as a separate character, while the
  // queries have it composed.
  addChunks(db, [
    chunk('a', '第三季度财务数据', { vector: null }),
    chunk('b', '财务 report'),
    chunk('c', 'They say "no" OR nothing'),
    chunk('d', 'at 5%'),
    chunk('e', 'Übersicht'.normalize('NFD')),
  ]);
  expect(
    keywordSearchChunks(db, query)
      .map(hit => hit.entry_id)
      .sort(),
  ).toEqual(expected);
});

test('replaces the chunks of an entry in one step, or leaves them as they were', () => {
  addChunks(db, [chunk('a', 'the first text'), chunk('b', 'another entry')]);
  // Three numbers don't fit the vector table. This chunk comes second in the list, so the failure
  // happens when the work is already under way.
  const tooShort = chunk('a', 'broken', { vector: new Float32Array(3) });
  expect(() => replaceChunks(db, 'a', [chunk('a', 'the second text'), tooShort])).toThrow();
  // Both halves must be undone: the old chunk is back, and the valid new one that came before the
  // broken one is gone.
  expect(texts(keywordSearchChunks(db, 'text'))).toEqual(['the first text']);
  replaceChunks(db, 'a', [chunk('a', 'the second text')]);
  expect(texts(keywordSearchChunks(db, 'text'))).toEqual(['the second text']);
  // The list names the entries that stay, so it is `b` that goes.
  expect(deleteOrphanChunks(db, ['a'])).toBe(1);
  expect(searchChunks(db, vector(0))).toHaveLength(1);
});

test('brings a file of an earlier release up to date', () => {
  db.close();
  const file = join(folder, 'old.db');
  // The old tables have neither a channel nor an embedding version, and one vector table holds
  // texts and pictures together. The extension must be loaded before a vec0 table can be created.
  const old = new Database(file);
  load(old);
  old.exec(`
    CREATE TABLE chunks (id TEXT, library_id TEXT NOT NULL, entry_id TEXT NOT NULL, text TEXT, source_path TEXT,
      media_type TEXT, created_at TEXT, indexed_at TEXT);
    CREATE VIRTUAL TABLE chunks_vec USING vec0(embedding float[512]);
    CREATE TABLE memories (id TEXT, agent_id TEXT NOT NULL, content TEXT, scope TEXT, categories_str TEXT,
      metadata_str TEXT, importance REAL, created_at TEXT, last_accessed TEXT, source TEXT, private INTEGER);
    CREATE VIRTUAL TABLE memories_vec USING vec0(embedding float[512]);
    INSERT INTO memories (agent_id, content, scope) VALUES ('agent-7', 'old', '/chat'), ('agent-7', 'plain', 'chat');`);
  const addChunk = old.prepare(
    `INSERT INTO chunks (library_id, entry_id, text, media_type) VALUES ('lib', ?, ?, ?)`,
  );
  const addVector = old.prepare('INSERT INTO chunks_vec (rowid, embedding) VALUES (?, ?)');
  // The order gives the pictures row ids 1 and 4 and the texts 2 and 3, so that a mix-up of rows
  // while they are sorted into channels would show.
  for (const type of ['image', 'text', 'text', 'image']) {
    const { lastInsertRowid } = addChunk.run(type, `an old ${type}`, type);
    // better-sqlite3 binds plain numbers as floating point, which vec0 refuses as a row id; a
    // BigInt is bound as an integer.
    addVector.run(BigInt(lastInsertRowid), vector(Number(lastInsertRowid)));
  }
  // Only the first memory gets a vector, so only that one can be recalled below. Its short scope
  // `/chat` must then be found under the full path of its agent.
  old.prepare('INSERT INTO memories_vec (rowid, embedding) VALUES (?, ?)').run(1n, vector(3));
  old.close();

  db = openVectorStore(file);
  expect(texts(searchChunks(db, vector(4), { channel: 'image' }))).toEqual(['an old image', 'an old image']);
  const states = entryStates(db);
  // The texts lose their old vectors and count as holes to be embedded again. The pictures keep
  // theirs and lack only the current version, hence `restamp` with their unchanged row ids 1 and
  // 4.
  expect(states.get('text')).toMatchObject({ chunks: 2, stale: 2, holes: 2 });
  expect(states.get('image')).toMatchObject({ chunks: 2, stale: 2, holes: 0 });
  expect(triageEntryForHeal(db, 'text').retext).toHaveLength(2);
  expect(triageEntryForHeal(db, 'image')).toEqual({ retext: [], restamp: [1, 4], blocked: false });
  expect(recallMemories(db, 'agent-7', vector(3), '/agent/agent-7/chat')).toMatchObject([{ content: 'old' }]);
  // The index was built from chunks that were there before it.
  expect(texts(keywordSearchChunks(db, 'old text'))).toEqual(['an old text']);
  deleteChunksByEntry(db, 'text');
  // The command throws when the index is inconsistent, so the check is that this line gets through
  // at all.
  expect(db.prepare(`INSERT INTO chunks_fts (chunks_fts) VALUES ('integrity-check')`).run()).toBeTruthy();
});

test.each([
  ['no database', 'This is no database at all. '.repeat(100)],
  ['emptied', ''],
])('sets a damaged file aside and begins anew: %s', (_, content) => {
  const file = join(folder, 'damaged.db');
  // SQLite reports an error for the first content but takes an empty file for a new database, so
  // the second case can't be recognised by an error from SQLite.
  writeFileSync(file, content);
  db.close();
  db = openVectorStore(file);
  addChunks(db, [chunk('a', 'findable again')]);
  expect(texts(keywordSearchChunks(db, 'findable'))).toEqual(['findable again']);
  // The damaged file is kept under another name, not deleted.
  expect(readdirSync(folder).filter(name => name.startsWith('damaged.db.damaged-'))).toHaveLength(1);
});

test('takes the memories over from a damaged file', () => {
  const write = (count: number) => {
    // The long filler spreads the memories over many pages, so that damage in one place hits a few
    // of them and not all.
    for (let i = 0; i < count; i++) addMemory(db, memory({ content: `memory ${i} ${'-'.repeat(900)}` }));
  };
  write(200);
  const file = db.name;
  // Closing the last connection brings anything still in a write-ahead log into the file, which is
  // then read as plain bytes.
  db.close();
  const bytes = readFileSync(file);
  const damagedAt = bytes.indexOf('memory 100 ');
  // Overwrites 10,000 bytes around one memory. At more than 900 bytes each that is about ten
  // memories, well within the 50 that may be lost.
  writeFileSync(file, bytes.fill('x', damagedAt - 5000, damagedAt + 5000));
  db = renewVectorStore(file);
  const kept = db.prepare('SELECT content FROM memories').pluck().all() as string[];
  expect(kept.length).toBeGreaterThan(150);
  // No memory may be taken over twice, for instance when reading starts again behind the damage.
  expect(new Set(kept).size).toBe(kept.length);
  // What is rescued is the text; each memory still needs a current vector.
  expect(memoriesNeedingHeal(db)).toHaveLength(kept.length);
});

test('words that can’t be taken out of the index now are taken out later', () => {
  addChunks(db, [chunk('a', 'secret words')]);
  deleteChunksByEntry(db, 'a');
  const other = new Database(join(folder, 'vectors.db'));
  // Takes the write lock at once, without writing anything. With no busy timeout, the store's own
  // attempt fails immediately instead of waiting for the lock.
  other.exec('BEGIN IMMEDIATE');
  db.pragma('busy_timeout = 0');
  forgetWords(db, 1000);
  // The failed attempt must neither throw nor lose the note that there are words left to remove.
  expect(hasDeletedWords(db)).toBe(true);
  // Closing rolls back the open transaction and so frees the lock.
  other.close();
  forgetWords(db, 1000);
  expect(hasDeletedWords(db)).toBe(false);
});

test('numbers the chunks anew when most row ids are unused', () => {
  addChunks(
    db,
    Array.from({ length: 60 }, (_, i) => chunk(`entry-${i}`, `words of ${i}.`, { vector: vector(i) })),
  );
  for (let i = 0; i < 23; i++) deleteChunksByEntry(db, `entry-${i}`);
  // 37 of 60 row ids are in use: 1 − 37/60 ≈ 0.38, below the threshold of 0.4. One more deletion
  // makes it 1 − 36/60 = 0.4, which is enough.
  expect(compactChunksVecIfNeeded(db)).toBe(false);
  deleteChunksByEntry(db, 'entry-23');
  expect(compactChunksVecIfNeeded(db)).toBe(true);
  // Entries 24 to 59 become rows 1 to 36, so the last goes from row 60 to 36. Text, word index and
  // vector must all have moved along.
  expect(searchChunks(db, vector(59), { limit: 1 })).toMatchObject([{ rowid: 36, text: 'words of 59.' }]);
  expect(texts(keywordSearchChunks(db, 'words of 59.'))).toEqual(['words of 59.']);
  expect(getEntryVector(db, 'lib', 'entry-24')?.vector).toEqual(vector(24));
});

test('gives a late vector to no other chunk that has got the row id', () => {
  addChunks(db, [chunk('a', 'an old text', { vector: null })]);
  // Stands for a text sent off for embedding, whose vector comes back only after the entry has
  // changed.
  const [stale] = triageEntryForHeal(db, 'a').retext;
  replaceChunks(db, 'a', [chunk('a', 'a new text', { vector: null })]);
  // The new chunk may have the same row id but has another id. Both are compared, so nothing is
  // written and the hole remains.
  reembedChunkText(db, stale!, vector(9));
  expect(entryStates(db).get('a')?.holes).toBe(1);
  reembedChunkText(db, triageEntryForHeal(db, 'a').retext[0]!, vector(9));
  expect(entryStates(db).get('a')?.holes).toBe(0);
});

// The window is 5.7652 ± 0.02, that is 5.7452 to 5.7852; the four lengths lie just outside and
// just inside either end.
test.each([
  [5.74, false],
  [5.75, true],
  [5.78, true],
  [5.79, false],
])('knows a vector that stands for no text by its length: %d', (norm, isPoisoned) => {
  // `vector(0)` has the length 1, so multiplying it by `norm` gives exactly that length.
  addChunks(db, [chunk('a', 'text', { vector: vector(0).map(number => number * norm) })]);
  expect(chunkEntriesWithPoisonNorm(db).has('a')).toBe(isPoisoned);
  addMemory(db, memory({ vector: vector(0).map(number => number * norm) }));
  expect(memoriesNeedingHeal(db)).toHaveLength(isPoisoned ? 1 : 0);
});

describe('memories', () => {
  test('are recalled by nearness and age, for their own agent alone', () => {
    const old = new Date(Date.now() - 90 * 24 * 60 * 60 * 1000).toISOString();
    addMemory(db, memory({ content: 'old and near', last_accessed: old }));
    // Its cosine is 1/√1.01 ≈ 0.995 against 1 for the old memory. Ninety days of age must outweigh
    // this small difference.
    addMemory(db, memory({ content: 'new', vector: vector(0, 0.1) }));
    addMemory(db, memory({ content: 'elsewhere', scope: '/agent/agent-1/work' }));
    addMemory(db, memory({ content: 'foreign', agent_id: 'agent-2' }));
    const recall = (limit: number) => recallMemories(db, 'agent-1', vector(0), '/agent/agent-1/chat', limit);
    expect(recall(5).map(hit => hit.content)).toEqual(['new', 'old and near']);
    expect(recall(0)).toEqual([]);
    // Deleting goes by agent and not by scope: the memory from `work` is counted too, the one of
    // `agent-2` is not.
    expect(deleteMemories(db, 'agent-1')).toBe(3);
    expect(recall(5)).toEqual([]);
  });
});

describe('carries the chunks of a library to another workbench', () => {
  const source_path = 'libraries/lib/raw/茶.txt';
  // Exports from `lib`, makes the package look as if it came from a library with another id, lets
  // the test change it, and imports it into `copy` under the id `waiting`.
  const take = async (change: (text: string) => string = text => text) => {
    addChunks(db, [
      chunk('a', 'a 茶 text', { vector: vector(3), source_path }),
      chunk('a', 'a picture', { vector: vector(4), source_path, channel: 'image' }),
      chunk('b', 'not asked for', { source_path }),
      chunk('a', 'of no file', { source_path: '/etc/passwd' }),
    ]);
    const file = join(folder, 'vectors.json');
    // Two of four: one chunk belongs to an entry that wasn't asked for, and one has a path outside
    // the library, which no package path can be made from.
    expect(await exportChunksByLibrary(db, 'lib', new Set(['a']), file)).toBe(2);
    writeFileSync(file, change(readFileSync(file, 'utf8').replaceAll('"lib"', '"other"')));
    return importChunks(db, 'copy', new Map([['a', 'waiting']]), file);
  };

  test('which wait until they take the place of the old ones', async () => {
    addChunks(db, [chunk('a', 'old', { library_id: 'copy' })]);
    expect(await take()).toBe(2);
    const stored = () =>
      db.prepare(`SELECT entry_id, text, source_path FROM chunks WHERE library_id = 'copy'`).all();
    // The ids are swapped: the imported chunks now bear `a` and the old one bears `waiting`.
    // Keeping only `a` in the next step therefore removes the old one.
    exchangeWaiting(db, new Map([['a', 'waiting']]));
    deleteOtherChunks(db, 'copy', ['a']);
    const own = { entry_id: 'a', source_path: 'libraries/copy/raw/茶.txt' };
    expect(stored()).toEqual([
      { ...own, text: 'a 茶 text' },
      { ...own, text: 'a picture' },
    ]);
    // A score of 1 shows that the vector came through base64 unchanged. The picture is missing
    // because the search is in the text channel.
    expect(searchChunks(db, vector(3), { libraryId: 'copy' })).toMatchObject([
      { text: 'a 茶 text', score: 1 },
    ]);
  });

  // The version is written at the start, so the first match is the one replaced. The second case
  // cuts out the bare array of rows, which leaves no version at all.
  test.each<[string, (text: string) => string]>([
    ['of other models', text => text.replace(EMBED_VERSION, 'v2')],
    ['of an earlier release', text => text.slice(text.indexOf('['), -1)],
    ['without any', () => '{"rows":[]}'],
  ])('but none %s', async (_name, change) => {
    expect(await take(change)).toBe(0);
  });

  // `AAAA` decodes to three bytes, less than a single four-byte number. The other two break the
  // JSON and put an object where a text belongs.
  test.each<[string, (text: string) => string]>([
    ['a short vector', text => text.replace(/"vector_b64":"[^"]+"/, '"vector_b64":"AAAA"')],
    ['half a file', text => text.slice(0, -100)],
    ['a text that is none', text => text.replace('"a 茶 text"', '{"$gt":1}')],
  ])('and tells of %s', async (_name, change) => {
    await expect(take(change)).rejects.toThrow();
  });
});
