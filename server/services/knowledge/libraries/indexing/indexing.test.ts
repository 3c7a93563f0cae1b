/*
 * Drives a real backend over HTTP: files are written straight into a library's raw folder, an
 * index run is requested, and searches, entry lists and server-sent events show what came of it.
 * The tests share one backend and one data folder, but each creates its own library. `start` puts
 * a new backend into the shared variable, so that the test which kills the process can go on with
 * the same data.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../../testing/backend.ts';
import { pdf, presentation, scan, spreadsheet } from '../../../../../testing/files.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'libraries-'));
let backend: TestBackend;
const start = async () => {
  backend = await startBackend({ dataDir });
};

beforeAll(start);
afterAll(async () => {
  // The backend has to let go of its databases before their folder is deleted; the retries help
  // where files stay locked a little longer.
  await backend[Symbol.asyncDispose]();
  rmSync(dataDir, { recursive: true, maxRetries: 3 });
});

/**
 * Without a body this is a GET, with one a POST. Even an empty object is truthy, so `{}` is enough
 * to start a run.
 */
const call = (path: string, body?: object) =>
  backend.json(`/api/libraries/${path}`, body && { method: 'POST', body });
const autoIndex = (id: string) => call(`${id}/auto-index`, {});

async function createLibrary(files: Record<string, string | Uint8Array>): Promise<string> {
  const { id } = await call('', { name: 'Goods' });
  for (const [name, content] of Object.entries(files)) store(id, name, content);
  return id;
}

/**
 * Puts the file in place without the upload route, so only an index run can notice it.
 */
function store(id: string, name: string, content: string | Uint8Array): string {
  const file = join(dataDir, 'libraries', id, 'raw', name);
  // The parent is created each time, as a name such as `deep/er/note.md` brings folders of its
  // own.
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, content);
  return file;
}

async function find(id: string, query: string): Promise<string[]> {
  const { entries } = await call(`${id}/search`, { query });
  return entries.map((entry: { metadata: { filename: string } }) => entry.metadata.filename);
}

const entryNames = async (id: string) =>
  (await call(`${id}/entries`)).entries.map((entry: any) => entry.metadata.filename).sort();

test('finds a sentence of a scan, a table, slides, a picture and a text', async () => {
  const id = await createLibrary({
    'scan.pdf': pdf(['The harbour opens at six', 'Pay within thirty days'].map(scan)),
    'table.xlsx': spreadsheet({
      库存: [
        ['产品', '备注'],
        ['龙井茶', '西湖产区春茶特级需要冷藏保存到明年'],
      ],
    }),
    'slides.pptx': await presentation([['明年的目标是在成都和重庆开设三家新的分店']]),
    'photo.png': scan('Invoice total four hundred').toBuffer('image/png'),
    'deep/er/note.md': '杭州仓库的茶叶库存在第三季度增长了百分之十二。',
    'notes.heic': 'nobody reads this',
  });
  // Listens before the run starts, so that its first event can't be missed.
  const events = await backend.events();
  const result = await autoIndex(id);
  // Six files are there, but `notes.heic` is of no supported kind and isn't due: 6 - 5 = 1
  // skipped.
  expect(result).toEqual({
    success: true,
    indexed: 5,
    batchId: expect.stringMatching(/^batch-\d+$/),
    total: 6,
    skipped: 1,
  });
  await events.next('library_auto_index_started', ({ libraryId }) => libraryId === id);
  expect(await events.next('library_auto_index_progress', ({ percent }) => percent === 100)).toMatchObject({
    message: '索引完成，共 5 个文件（跳过 1 个未变更或无需索引文件）',
  });
  // `success` belongs to the HTTP answer alone; the event carries the bare result of the run.
  const { success: _, ...run } = result;
  expect(await events.next('library_auto_index_completed')).toEqual({ libraryId: id, result: run });

  // Each query must find its own file and no other. The first one is on the second page of the
  // scan, and the last has its words in another order than the text.
  for (const [words, file] of [
    ['within thirty', 'scan.pdf'],
    ['春茶特级', 'table.xlsx'],
    ['分店', 'slides.pptx'],
    ['four hundred', 'photo.png'],
    ['茶叶库存', 'deep/er/note.md'],
    ['百分之十二  杭州', 'deep/er/note.md'],
  ] as const) {
    expect(await find(id, words)).toEqual([file]);
  }
  const { entries } = await call('search', { query: 'harbour', queryType: 'hybrid' });
  expect(entries).toMatchObject([
    { libraryName: 'Goods', matchText: expect.stringContaining('harbour'), metadata: { mediaType: 'pdf' } },
  ]);
  // No models are installed here, so a purely semantic search has to fail and name what is
  // missing, while the hybrid one above still finds by words.
  expect((await call(`${id}/search`, { query: 'tea', queryType: 'semantic' })).error).toContain(
    'tokenizer.json',
  );
});

test('reads again what has changed, and nothing else', async () => {
  const id = await createLibrary({ 'a.txt': 'The first version of this text.', 'short.txt': 'short' });
  const { indexed, batchId } = await autoIndex(id);
  expect(indexed).toBe(2);
  const [before] = (await call(`${id}/entries`)).entries;
  expect(await autoIndex(id)).toMatchObject({ indexed: 0, total: 2, skipped: 2 });

  for (const name of ['a.txt', 'short.txt']) {
    const file = store(id, name, `The second version of ${name}, which is longer.`);
    // A file counts as unchanged if both time and size match what was noted. Five seconds ahead
    // makes the time differ even where the clock is coarse.
    utimesSync(file, new Date(), new Date(Date.now() + 5000));
  }
  expect(await autoIndex(id)).toMatchObject({ indexed: 2 });
  expect(await find(id, 'first version')).toEqual([]);
  expect((await find(id, 'second version')).sort()).toEqual(['a.txt', 'short.txt']);
  // Copies keep the time of their original.
  utimesSync(store(id, 'a.txt', 'The oldest version of this text.'), new Date(0), new Date(0));
  // The file is now older than what was noted of it. Looking only for later times would pass it
  // over; any difference has to count.
  expect(await autoIndex(id)).toMatchObject({ indexed: 1 });
  expect(await find(id, 'oldest version')).toEqual(['a.txt']);
  const after = (await call(`${id}/entries`)).entries.find((entry: any) => entry.id === before.id);
  // A file that is read again keeps the id and creation time of its entry, but moves to the batch
  // of the new run.
  expect(after.createdAt).toBe(before.createdAt);
  expect(after.batchId).not.toBe(batchId);
});

test('replaces the many pieces of a long text in one step', async () => {
  const lines = Array.from({ length: 2500 }, (_, i) => `Line ${i} of the log ${'tells of tea '.repeat(15)}`);
  const id = await createLibrary({ 'long.log': lines.join('\n') });
  // Counts in the database itself, by library and not by entry, so chunks left under a waiting id
  // would show up as well.
  const pieces = () => {
    const db = new Database(join(dataDir, 'vectors.db'), { readonly: true });
    const count = db.prepare('SELECT count(*) FROM chunks WHERE library_id = ?').pluck().get(id);
    db.close();
    return count;
  };
  await autoIndex(id);
  expect(pieces()).toBe(2500);
  expect(await find(id, 'Line 2499 of')).toEqual(['long.log']);
  const file = store(id, 'long.log', `${lines[7]}\n${lines[8]}`);
  utimesSync(file, new Date(), new Date(Date.now() + 5000));
  await autoIndex(id);
  // Only the two new lines may remain; old pieces that weren't removed would add up to 2500 more.
  expect(pieces()).toBe(2);
  expect(await find(id, 'Line 2499 of')).toEqual([]);
});

test('names the files that can’t be read, with the reason, and goes on', async () => {
  const id = await createLibrary({
    'cut.pdf': pdf([scan('text')]).subarray(0, 900),
    'good.txt': 'This one has nothing wrong with it.',
    'old.ppt': Buffer.from('D0CF11E0A1B11AE1', 'hex'),
  });
  const result = await autoIndex(id);
  // The unreadable files were due and tried, so they count as failed and not as skipped.
  expect(result).toMatchObject({ success: true, indexed: 1, total: 3, skipped: 0 });
  // Sorted first, so that the test doesn't depend on the order in which files fail.
  expect(result.failed.sort((a: any, b: any) => a.file.localeCompare(b.file))).toEqual([
    { file: 'cut.pdf', error: 'The file is damaged, or not what its name says' },
    { file: 'old.ppt', error: 'Old presentations (.ppt) can’t be read; save it as .pptx' },
  ]);
  const { entries } = await call(`${id}/entries`);
  const cut = entries.find((entry: any) => entry.metadata.filename === 'cut.pdf');
  // No text could be read, so the summary falls back to the media type and the name.
  expect(cut).toMatchObject({
    contentSummary: '[pdf] cut.pdf',
    metadata: { index_failed: { reason: 'damaged' } },
  });

  // The whole file has another stamp than the one noted with the failure, which makes it due
  // again.
  store(id, 'cut.pdf', pdf([scan('It is whole again')]));
  expect(await autoIndex(id)).toMatchObject({ indexed: 1, failed: [{ file: 'old.ppt' }] });
  expect(await find(id, 'whole again')).toEqual(['cut.pdf']);
  // Still three entries: the one that told of the failure is used again for the file once it can
  // be read.
  expect(await entryNames(id)).toEqual(['cut.pdf', 'good.txt', 'old.ppt']);
});

test('says that there is nothing to index, or nowhere to look', async () => {
  const id = await createLibrary({});
  // With no files at all the run ends early, without a batch or a total.
  expect(await autoIndex(id)).toEqual({ success: true, indexed: 0, message: '没有待索引的文件' });
  const raw = join(dataDir, 'libraries', id, 'raw');
  // An empty folder is no error, but a missing one is: the same message goes to the caller as a
  // 502 and to listeners as an event.
  rmSync(raw, { recursive: true });
  const events = await backend.events();
  const response = await backend.request(`/api/libraries/${id}/auto-index`, { method: 'POST' });
  const error = `图谱原始目录不存在: ${raw}`;
  expect([response.status, await response.json()]).toEqual([502, { error }]);
  expect(await events.next('library_auto_index_failed')).toEqual({ libraryId: id, error });
});

test('loses nothing when it is killed, and goes on', async () => {
  const names = Array.from({ length: 200 }, (_, i) => `${i}.txt`);
  const id = await createLibrary(
    Object.fromEntries(names.map(name => [name, `The text of ${name} is one of many texts.`])),
  );
  // Not awaited, as the kill has to strike during the run. The handler is attached at once because
  // the broken connection rejects this promise.
  const broken = autoIndex(id).catch(() => 'killed');
  await waitUntil(async () => (await call(`${id}/entries`)).total > 20);
  // SIGKILL can't be caught, so the backend gets no chance to tidy up or finish a file.
  await backend.stop('SIGKILL');
  expect(await broken).toBe('killed');
  await start();
  const { indexed, skipped } = await autoIndex(id);
  // What was finished before the kill must not be read again; the bound stays well below the 20
  // entries waited for.
  expect(skipped).toBeGreaterThan(10);
  expect(indexed + skipped).toBe(200);
  // Exactly one entry for each file: going on made no second entry for one that was half done.
  expect((await call(`${id}/entries`)).total).toBe(200);
  expect((await call(`${id}/search`, { query: 'one of many', limit: 100 })).entries).toHaveLength(100);
});

test('ends its work with the library', async () => {
  const names = Array.from({ length: 300 }, (_, i) => `${i}.txt`);
  const id = await createLibrary(
    Object.fromEntries(names.map(name => [name, `A text of ${name}, to be lost.`])),
  );
  // Two runs for the same library, so that the deletion meets more than one request; both must be
  // answered with the same error.
  const runs = [autoIndex(id), autoIndex(id)];
  await waitUntil(async () => (await call(`${id}/entries`)).total > 5);
  await backend.request(`/api/libraries/${id}`, { method: 'DELETE' });
  for (const run of runs) expect(await run).toEqual({ error: 'Library not found' });
  // Work still under way at the deletion may not write entries afterwards, nor leave chunks that a
  // search over all libraries finds.
  expect((await call(`${id}/entries`)).total).toBe(0);
  expect((await call('search', { query: 'to be lost', queryType: 'hybrid' })).entries).toEqual([]);
});
