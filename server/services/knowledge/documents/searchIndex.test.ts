import { existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { waitUntil } from '../../../../testing/backend.ts';
import { writeEmbeddingModels } from '../../../../testing/embeddingModels.ts';

const models = mkdtempSync(join(tmpdir(), 'models-'));
vi.stubEnv('VANTREL_MODELS_DIR', models);
const { backfillKbIndex, createDoc, deleteDoc, moveFolder, searchKb, searchKbScoped, updateDoc } =
  await import('./index.ts');
const { reindexDoc } = await import('./searchIndex.ts');
const { findDocument } = await import('./files.ts');
const { initDb } = await import('../../../models/db.ts');
const { closeVectorStore, DB_PATH, vectorStore } = await import('../store/index.ts');
const { endEmbeddings } = await import('../../../runtime/embeddings/index.ts');

const TEA =
  'The tea in the warehouse comes from Hangzhou.\n\n第三季度的茶叶销售额增长了百分之十二，仓库已满。';
let tea: string;
let coffee: string;

beforeAll(async () => {
  initDb();
  tea = createDoc({ title: 'Tea', content: TEA, folder: 'goods' }).id;
  coffee = createDoc({ title: 'Coffee', content: 'Coffee beans are roasted on Mondays in the old hall.' }).id;
  createDoc({ title: 'short' });
  await waitUntil(async () => (await vectorStore.entryStates('kb')).size === 2);
});
afterAll(async () => {
  await Promise.all([closeVectorStore(), endEmbeddings()]);
  rmSync(models, { recursive: true });
});

const found = (hits: { docId: string; method: string }[]) => hits.map(hit => [hit.docId, hit.method]);

test('finds documents by their words as long as there are no models', async () => {
  expect(await vectorStore.entryStates('kb')).toMatchObject(
    new Map([
      [tea, { chunks: 1, holes: 1 }],
      [coffee, { chunks: 1, holes: 1 }],
    ]),
  );
  expect(found(await searchKb('HANGZHOU'))).toEqual([[tea, 'keyword']]);
  expect(await searchKb('茶叶')).toMatchObject([
    { score: null, text: TEA.slice(0), source_path: `kb:goods/${tea}` },
  ]);
  expect(found(await searchKb('hall  beans'))).toEqual([[coffee, 'keyword']]);
  expect(await searchKb('hall Hangzhou')).toEqual([]);
  expect(found(await searchKb('Where are the coffee beans roasted?'))).toEqual([[coffee, 'keyword']]);
  expect(found(await searchKb('如何增长仓库茶叶'))).toEqual([[tea, 'keyword']]);
  expect(found(await searchKbScoped([coffee, tea], '茶叶'))).toEqual([[tea, 'keyword']]);
  expect(await searchKbScoped(tea, ' ')).toEqual([]);
});

test('adds the vectors once the models are there, and then finds by meaning', async () => {
  writeEmbeddingModels(models);
  // Until they are added, words still serve.
  expect(found(await searchKb('Hangzhou'))).toEqual([[tea, 'keyword']]);
  await backfillKbIndex();
  expect(await vectorStore.entryStates('kb')).toMatchObject(
    new Map([
      [tea, { holes: 0 }],
      [coffee, { holes: 0 }],
    ]),
  );
  const [best, second] = await searchKb('beans roasted on Mondays');
  expect([best, second]).toMatchObject([{ docId: coffee, method: 'semantic' }, { docId: tea }]);
  expect(best!.score).toBeGreaterThan(second!.score!);
  expect(found(await searchKbScoped([tea], 'beans', 1000))).toEqual([[tea, 'semantic']]);
});

test('follows documents that are moved, changed and deleted', async () => {
  moveFolder({ from: 'goods', to: 'wares/all' });
  updateDoc(coffee, { folder: 'wares' });
  const paths = async () => (await searchKb('tea', 8)).map(hit => hit.source_path).sort();
  expect(await paths()).toEqual([`kb:wares/${coffee}`, `kb:wares/all/${tea}`].sort());

  // Changed by another program after it was indexed.
  const file = join(findDocument(coffee)!.dir, 'README.md');
  writeFileSync(file, 'Cocoa is stirred slowly, and never boils.');
  utimesSync(file, new Date(), new Date(Date.now() + 60_000));
  await backfillKbIndex();
  expect((await searchKb('Cocoa is stirred slowly', 1))[0]?.text).toContain('Cocoa');

  deleteDoc(tea);
  expect(await paths()).toEqual([`kb:wares/${coffee}`]);
});

test('finds the words of a document that an earlier release has misread', async () => {
  const gbk = Buffer.from(
    'baecc9abcbaebaf8b5c4bcdbb8f1cac7d2bbb0d9d4aaa3acc7ebbfb4b5dab6fed2b3b5c4b1edb8f1a1a3',
    'hex',
  );
  writeFileSync(join(findDocument(coffee)!.dir, 'README.md'), gbk);
  await reindexDoc(coffee, gbk.toString());
  expect(await searchKbScoped(coffee, '红色水壶', 1)).not.toMatchObject([{ method: 'keyword' }]);
  await backfillKbIndex();
  expect((await searchKbScoped(coffee, '红色水壶', 1))[0]?.text).toBe(
    '红色水壶的价格是一百元，请看第二页的表格。',
  );
});

test('keeps what the latest of several runs has found', async () => {
  const texts = Array.from({ length: 5 }, (_, i) => `Version ${i} of a text that is saved again and again.`);
  await Promise.all(texts.map(text => reindexDoc(coffee, text)));
  expect((await searchKbScoped(coffee, 'text', 9)).map(hit => hit.text)).toEqual([texts[4]]);
});

test('no word of a deleted document can be read in the files any more', async () => {
  const { id } = createDoc({ title: 'Secret', content: 'Qxzqxz is the word that nobody may read.' });
  const kept = createDoc({ title: 'Kept', content: 'Nightingales are what anybody may read about.' }).id;
  const isIndexed = async (doc: string) => (await vectorStore.entryStates('kb')).has(doc);
  await waitUntil(async () => (await isIndexed(id)) && (await isIndexed(kept)));
  deleteDoc(id);
  await waitUntil(async () => !(await isIndexed(id)));
  await closeVectorStore();
  const files = [DB_PATH, `${DB_PATH}-wal`].filter(file => existsSync(file));
  const stored = files.map(file => readFileSync(file, 'latin1').toLowerCase()).join('');
  // The index holds each three letters of a text.
  expect(['nightingales', 'qxz'].map(word => stored.includes(word))).toEqual([true, false]);
});
