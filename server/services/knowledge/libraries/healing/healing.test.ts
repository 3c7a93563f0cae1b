/*
 * Runs the healing on one library that the tests share, so they must run in the order written:
 * each starts from the entries, files and vectors that the one before left. The folder for models
 * starts out empty, which lets the first test see a library without vectors and the second one see
 * them added. Entries and chunks are then planted or taken away by hand, and the counts that a
 * heal reports are compared with what was planted.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { writeEmbeddingModels } from '../../../../../testing/embeddingModels.ts';
import { scan } from '../../../../../testing/files.ts';

const models = mkdtempSync(join(tmpdir(), 'models-'));
vi.stubEnv('VANTREL_MODELS_DIR', models);
/**
 * Loaded dynamically because static imports are hoisted: these modules would be evaluated before
 * the variable above is set.
 */
const { DATA_DIR } = await import('../../../../config.ts');
const { initDb, queryRun } = await import('../../../../models/db.ts');
const { listEntryRows, upsertEntry } = await import('../../../../models/libraries.ts');
const { endEmbeddings } = await import('../../../../runtime/embeddings/index.ts');
const { closeVectorStore, vectorStore } = await import('../../store/index.ts');
const { rawFile } = await import('../folder.ts');
const { getGraph } = await import('../graph.ts');
const { autoIndexLibrary } = await import('../indexing/index.ts');
const { createLibrary } = await import('../manage.ts');
const { searchAllLibraries, searchLibrary } = await import('../search.ts');
const { healLibraryVectors, migrateLegacyVectors } = await import('./index.ts');

const heal = () => healLibraryVectors(new AbortController().signal);
/**
 * The counts of a heal that changed nothing; each test adds `total` and overrides only what it
 * expects to differ.
 */
const NOTHING = { healed: 0, empty: 0, failed: 0, dupes: 0, orphans: 0, orphanChunks: 0 };
const TEXTS = {
  'tea.txt': 'The tea in the warehouse comes from Hangzhou.',
  'coffee.txt': 'Coffee beans are roasted on Mondays in the old hall.',
  'cocoa.txt': 'Cocoa beans are roasted on Tuesdays in the new hall.',
};
let library: string;

beforeAll(async () => {
  initDb();
  library = createLibrary({ name: 'Goods' }).id;
  for (const [name, text] of Object.entries(TEXTS)) writeFileSync(rawFile(library, name), text);
  writeFileSync(rawFile(library, 'photo.png'), scan('Invoice total four hundred').toBuffer('image/png'));
  expect(await autoIndexLibrary(library)).toMatchObject({ indexed: 4 });
});
afterAll(async () => {
  // The store and the embedding runtime have to end before the folder of models is deleted under
  // them.
  await Promise.all([closeVectorStore(), endEmbeddings()]);
  rmSync(models, { recursive: true });
});

const names = async (search: Promise<{ entries: { metadata: { filename?: string } }[] }>) =>
  (await search).entries.map(entry => entry.metadata.filename);
/**
 * Compares only the end, as the stored path is longer than the name. Without a match, reading `id`
 * throws and the test fails.
 */
const idOf = (name: string) =>
  listEntryRows(library).find(({ source_path }) => source_path?.endsWith(name))!.id;

test('leaves what has no vectors alone as long as the models are missing', async () => {
  expect(await heal()).toEqual({ ...NOTHING, total: 4 });
  // The four files were indexed in one run and share its batch, so edges of that type may exist
  // already.
  expect(getGraph(library).edges.every(({ type }) => type === 'batch')).toBe(true);
});

test('adds the vectors once the models are there, and then finds by meaning', async () => {
  writeEmbeddingModels(models);
  expect(await heal()).toEqual({ ...NOTHING, healed: 4, total: 4 });
  // A second heal must find nothing to do, otherwise every heal would embed the same pieces again.
  expect(await heal()).toEqual({ ...NOTHING, total: 4 });
  const { entries } = await searchLibrary(library, 'beans roasted on Mondays', 'semantic');
  const [coffee, tea] = ['coffee.txt', 'tea.txt'].map(
    name => entries.find(({ metadata }) => metadata.filename === name)!,
  );
  expect(coffee).toMatchObject({ match_text: TEXTS['coffee.txt'], method: 'semantic' });
  expect(coffee!.score).toBeGreaterThan(tea!.score!);
  expect(await names(searchAllLibraries('Hangzhou', 'hybrid'))).toContain('tea.txt');
  // With no batch left to join the entries, the graph has to show an edge that comes from their
  // vectors.
  queryRun('UPDATE library_entries SET batch_id = NULL');
  expect(getGraph(library).edges).toContainEqual(
    expect.objectContaining({ type: 'semantic', source: expect.any(String) }),
  );
});

test('removes what is double or has lost its file, and what nobody owns', async () => {
  const [tea] = listEntryRows(library).filter(({ id }) => id === idOf('tea.txt'));
  // One minute older than the real entry: of two entries for the same file, the one changed last
  // stays, so `double` has to go.
  const updated_at = new Date(Date.now() - 60_000).toISOString();
  upsertEntry({ ...tea!, id: 'double', updated_at });
  // Entries without a path stand for no file, so these two are neither duplicates of each other
  // nor orphans.
  for (const id of ['unnamed', 'nameless']) upsertEntry({ ...tea!, id, source_path: null });
  // Its file is missing too, but the path lies outside the library's own folder, so the entry is
  // kept.
  upsertEntry({ ...tea!, id: 'elsewhere', source_path: '/no/such/file.txt' });
  rmSync(rawFile(library, 'cocoa.txt'));
  const chunk = { id: 'c', library_id: library, entry_id: 'gone', text: 'of a deleted entry', vector: null };
  await vectorStore.addChunks([chunk]);

  // The total counts the entries before any go: 4 files, `double`, two without a path and
  // `elsewhere` make 8. One duplicate and one orphan leave 6.
  expect(await heal()).toEqual({ ...NOTHING, dupes: 1, orphans: 1, orphanChunks: 1, total: 8 });
  const left = listEntryRows(library).map(({ id }) => id);
  expect(left).toEqual(expect.arrayContaining([tea!.id, 'unnamed', 'nameless', 'elsewhere']));
  expect(left).toHaveLength(6);
});

test('keeps the entries of a folder that is missing as a whole', async () => {
  const raw = rawFile(library, '.');
  // Now each file in the folder is missing, but so is the folder itself, which `diagnose` takes
  // for a drive that may come back.
  renameSync(raw, `${raw}-away`);
  expect(await heal()).toEqual({ ...NOTHING, total: 6 });
  renameSync(`${raw}-away`, raw);
});

test('reads files again whose vectors were kept by an early release', async () => {
  const folder = join(DATA_DIR, 'library_vectors');
  mkdirSync(folder);
  // An entry without any state in the store counts as ill if its file is there and isn't noted as
  // empty or failed in its present form.
  await vectorStore.deleteChunksByLibrary(library);
  await migrateLegacyVectors();
  expect([existsSync(folder), existsSync(`${folder}.lancedb.bak`)]).toEqual([false, true]);
  // Tea, coffee and the photo are read again; the other three entries have no path or no file.
  expect(await heal()).toMatchObject({ healed: 3, failed: 0 });
  expect(await names(searchLibrary(library, 'Hangzhou'))).toContain('tea.txt');
});
