/*
 * Drives a started backend through its HTTP API and checks answers, files on disk and live events
 * together. Indexing runs are not started here: entries that one would leave behind are written
 * straight into the database through a second connection. The backend, its event stream and that
 * connection are opened once and shared by the tests, so a test that needs a library creates its
 * own and picks events by its id. Nothing is cleared between tests, which is why assertions are
 * bound to an id or to the newest library.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { fromBufferPromise } from 'yauzl';
import { startBackend, type TestBackend, waitUntil } from '../../../../testing/backend.ts';
import type { LiveEvents } from '../../../../testing/liveEvents.ts';

let backend: TestBackend;
let events: LiveEvents;
let db: Database.Database;

beforeAll(async () => {
  backend = await startBackend();
  events = await backend.events();
  // Opened only after the backend has started, on the very file that it uses, so that rows
  // inserted here are seen by the next request.
  db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
});
afterAll(async () => {
  db.close();
  await backend[Symbol.asyncDispose]();
});

/**
 * Gives the place on disk, so that a test can check or prepare files without asking the server for
 * them.
 */
const inLibrary = (id: string, ...path: string[]) => join(backend.dataDir, 'libraries', id, ...path);

/**
 * Puts the HTTP status beside the members of the JSON answer, so that one toEqual covers both. The
 * answer has to be JSON; raw files and archives are therefore requested from the backend directly.
 */
async function call(method: string, path: string, body?: unknown): Promise<Record<string, any>> {
  const response = await backend.request(`/api/libraries${path}`, { method, body });
  return { status: response.status, ...((await response.json()) as object) };
}

const create = async (name = 'Goods'): Promise<string> => (await call('POST', '', { name })).id;

/**
 * Sends all files under one field, so names may repeat within an upload. Without a batchId the
 * field is left out and the server makes up a batch; an empty list sends a form without files.
 */
function upload(id: string, files: [name: string, content: string][], batchId?: string) {
  const form = new FormData();
  for (const [name, content] of files) form.append('file', new Blob([content]), name);
  if (batchId !== undefined) form.append('batchId', batchId);
  return call('POST', `/${id}/upload`, form);
}

/** As an indexing run stores it. */
function addEntry(libraryId: string, id: string, { path = `raw/${id}.txt`, batch = '', metadata = {} } = {}) {
  // A relative path is stored from the data folder on, such as libraries/<id>/raw/a.txt. An
  // absolute one goes in untouched, which lets tests point an entry outside its library or at an
  // earlier place.
  const source = isAbsolute(path) ? path : `libraries/${libraryId}/${path}`;
  db.prepare(
    `INSERT INTO library_entries (id, library_id, source_path, content_summary, metadata_json, batch_id)
     VALUES (?, ?, ?, 'summary', ?, ?)`,
  ).run(id, libraryId, source, JSON.stringify(metadata), batch);
}

test('keeps a library through its whole life, and the open page hears of it', async () => {
  const created = await call('POST', '', { name: ' 茶叶 ', description: ' Tea ' });
  const { id } = created;
  expect(created).toEqual({ status: 200, success: true, id, name: '茶叶', description: 'Tea' });
  expect(await events.next('library_created', library => library.id === id)).toEqual({ id, name: '茶叶' });
  const readme = () => readFileSync(inLibrary(id, 'README.md'), 'utf8');
  expect(readme()).toBe('# 茶叶\n\nTea');
  // The list starts with the newest library, so the one just created comes first.
  expect((await call('GET', '')).libraries[0]).toMatchObject({ id, path: inLibrary(id) });

  // A description alone leaves README.md as it was. The next change brings a new name, and the
  // README then also takes up the description stored here.
  expect(await call('PATCH', `/${id}`, { description: 'Green tea' })).toEqual({
    status: 200,
    success: true,
    id,
  });
  expect(readme()).toBe('# 茶叶\n\nTea');
  await call('PATCH', `/${id}`, { name: 'Tea', schema: { fields: [] } });
  expect(readme()).toBe('# Tea\n\nGreen tea');
  expect(await call('GET', `/${id}`)).toMatchObject({
    name: 'Tea',
    schema: { fields: [] },
    metadata: { library: id, total_entries: 0 },
  });

  expect(await call('DELETE', `/${id}`)).toEqual({ status: 200, success: true });
  await events.next('library_deleted', library => library.id === id);
  expect(existsSync(inLibrary(id))).toBe(false);
  expect(await call('GET', `/${id}`)).toEqual({ status: 404, error: 'Library not found' });
});

// In an SQL LIKE pattern, _ stands for any one character and % for any run of them. Taken as
// patterns, "snake_" would also find "snakes", and "%" would find all four entries.
test('looks for the signs of a search as they are', async () => {
  const id = await create();
  // Macs store letters apart from their accents.
  const fromMac = 'Übersicht.pdf'.normalize('NFD');
  // The library's id is part of each entry id, which keeps them apart from the entries of other
  // tests.
  for (const name of ['snake_case', 'snakes', 'at 5%', fromMac])
    addEntry(id, `${id} ${name}`, { path: `raw/${name}` });
  const find = async (query: string) => {
    const { entries } = await call('POST', `/${id}/search`, { query, queryType: 'keyword' });
    return entries.map(({ sourcePath }: { sourcePath: string }) => basename(sourcePath));
  };
  expect([await find('snake_'), await find('%')]).toEqual([['snake_case'], ['at 5%']]);
  // The stored name has U and its accent as two characters. The query has to find it all the same,
  // and the path comes back in the decomposed form.
  expect(await find('Übersicht')).toEqual([fromMac]);
});

test('stores uploaded files in their batch, and loses none', async () => {
  const id = await create();
  // A request without any body is refused like a form without files, rather than failing in the
  // parser.
  expect(await call('POST', `/${id}/upload`)).toMatchObject({ status: 400, error: expect.any(String) });
  // Covers three troubles with names: characters that become underscores, the same name twice in
  // one upload, and an extension of 250 characters. What the long name turns into is left open;
  // only the first three are compared.
  const first = await upload(id, [
    ['a:b?.txt', 'one'],
    ['same.txt', 'two'],
    ['same.txt', 'three'],
    [`x.${'y'.repeat(250)}`, 'long'],
  ]);
  expect(first.batchId).toMatch(/^\d{4}-\d\d-\d\d_[0-9a-f]{8}$/);
  const names = first.files.map(({ filename }: { filename: string }) => filename);
  expect(names.slice(0, 3)).toEqual(['a_b_.txt', 'same.txt', 'same-2.txt']);
  // The answer repeats the details of the first file at its top level, beside the list of all
  // files.
  expect(first).toMatchObject({
    filename: 'a_b_.txt',
    path: inLibrary(id, 'raw', first.batchId, 'a_b_.txt'),
    relativePath: join('raw', first.batchId, 'a_b_.txt'),
  });
  expect(await events.next('library_file_uploaded', ({ libraryId }) => libraryId === id)).toEqual({
    libraryId: id,
    batchId: first.batchId,
    files: names,
  });

  // A second upload into the same batch replaces a file of the same name, whereas a repeated name
  // within one upload gets a number. So same.txt now holds "new", and same-2.txt still holds
  // "three".
  await upload(id, [['same.txt', 'new']], first.batchId);
  const stored = (name: string) => readFileSync(inLibrary(id, 'raw', first.batchId, name), 'utf8');
  expect([stored('same.txt'), stored('same-2.txt')]).toEqual(['new', 'three']);

  expect(await upload(id, [['a.txt', '']], '../out')).toEqual({ status: 400, error: 'Invalid batch ID' });
  expect(await upload(id, [])).toEqual({ status: 400, error: 'No files uploaded' });
  expect(await upload('nowhere', [['a.txt', '']])).toEqual({ status: 404, error: 'Library not found' });
  // Refused uploads must not leave their temporary files behind either. The folder may be emptied
  // after the answer has gone out, hence the waiting.
  await waitUntil(() => readdirSync(join(backend.dataDir, 'uploads')).length === 0);
});

test('shows and deletes the files of entries, and none outside the library', async () => {
  const id = await create();
  const outside = join(backend.dataDir, 'secret.png');
  writeFileSync(outside, 'secret');
  // Two batches hold a file of the same name, so the name alone doesn't tell which one an entry
  // means.
  for (const batch of ['a', 'b']) mkdirSync(inLibrary(id, 'raw', batch));
  writeFileSync(inLibrary(id, 'raw', 'a', 'image.png'), 'first');
  writeFileSync(inLibrary(id, 'raw', 'b', 'image.png'), 'second');
  // The link itself lies in the library but leads out of it, so comparing the path alone would let
  // it through.
  symlinkSync(outside, inLibrary(id, 'raw', 'link.png'));
  addEntry(id, 'first', { path: 'raw/a/image.png', metadata: { media_type: 'image' } });
  addEntry(id, 'second', { path: 'raw/b/image.png' });
  addEntry(id, 'whole', { path: inLibrary(id, 'raw', 'a', 'image.png') });
  addEntry(id, 'secret', { path: outside });
  addEntry(id, 'link', { path: 'raw/link.png' });

  // Newest first, the order is link, secret, whole, second, first. Skipping one and taking two
  // gives secret and whole.
  expect(await call('GET', `/${id}/entries?limit=2&offset=1`)).toMatchObject({
    total: 5,
    limit: 2,
    offset: 1,
    entries: [{ id: 'secret', metadata: {} }, { id: 'whole' }],
  });
  // A larger limit is cut to 500 instead of being refused.
  expect(await call('GET', `/${id}/entries?limit=1000`)).toMatchObject({ limit: 500, offset: 0 });

  // Follows the rawUrl of an entry as a page would. Answers the text of the file, or the content
  // type when the request failed.
  const shown = async (entry: string) => {
    const { rawUrl } = await call('GET', `/${id}/entries/${entry}`);
    const file = await backend.request(rawUrl);
    return [file.status, file.ok ? await file.text() : file.headers.get('content-type')];
  };
  expect(await call('GET', `/${id}/entries/first`)).toMatchObject({
    sourcePath: inLibrary(id, 'raw', 'a', 'image.png'),
    rawUrl: `/api/libraries/${id}/raw/image.png`,
    metadata: { media_type: 'image' },
    content: null,
  });
  expect(await shown('first')).toEqual([200, 'first']);
  expect(await shown('second')).toEqual([200, 'second']);
  expect(await shown('whole')).toEqual([200, 'first']);
  expect((await shown('secret'))[0]).toBe(404);
  expect((await shown('link'))[0]).toBe(404);
  // %2F becomes a slash once decoded, and a file name must not contain one.
  expect(await call('GET', `/${id}/raw/a%2Fimage.png`)).toEqual({ status: 400, error: 'Invalid filename' });

  // Both entries go, but only the file inside the library goes with its entry. The one outside has
  // to survive.
  for (const entry of ['second', 'secret']) await call('DELETE', `/${id}/entries/${entry}`);
  await events.next('library_entry_deleted', ({ entryId }) => entryId === 'secret');
  expect(existsSync(inLibrary(id, 'raw', 'b', 'image.png'))).toBe(false);
  expect(existsSync(outside)).toBe(true);
  expect(await call('DELETE', `/${id}/entries/second`)).toEqual({ status: 404, error: 'Entry not found' });
});

test('draws entries that belong together, and keeps what the user has placed and joined', async () => {
  const id = await create();
  // The repeated and the blank tag must not lead to edges of their own.
  addEntry(id, 'a', { batch: 'one', metadata: { title: 'Anna', tags: ['x', 'x', ' '] } });
  addEntry(id, 'b', { batch: 'one', metadata: { tags: ['x'] } });
  addEntry(id, 'c', { batch: 'two', metadata: { tags: ['x'] } });
  addEntry(id, 'd');
  // The last edge has no target and is dropped, without the other two being refused.
  const edges = [{ source: 'd', target: 'c' }, { source: 'b', target: 'a', type: 'manual' }, { source: 'd' }];
  expect(await call('POST', `/${id}/graph/edges`, { edges })).toMatchObject({ success: true });
  await events.next('library_graph_updated', ({ libraryId }) => libraryId === id);
  // Of two positions for one node the later counts, so a ends at 3, 4. A position needs both
  // coordinates: b has no y and stays unplaced.
  const nodes = [
    { id: 'a', x: 1.5, y: -2 },
    { id: 'a', x: 3, y: 4 },
    { id: 'b', x: 1 },
    { id: 'c', x: 0, y: null },
  ];
  await call('POST', `/${id}/graph/nodes`, { nodes });

  const graph = await call('GET', `/${id}/graph`);
  expect(graph.nodes).toMatchObject([
    { id: 'a', label: 'Anna', x: 3, y: 4, batchId: 'one' },
    { id: 'b', label: 'b', x: null, y: null },
    { id: 'c' },
    { id: 'd' },
  ]);
  // The manual edge from b to a stands for that pair, so neither their batch nor their tag adds
  // another, even in the other direction. The tag x then joins a and b to c.
  expect(graph.edges).toEqual([
    { source: 'd', target: 'c', type: 'manual' },
    { source: 'b', target: 'a', type: 'manual' },
    { source: 'a', target: 'c', type: 'tag' },
    { source: 'b', target: 'c', type: 'tag' },
  ]);
  expect(await call('POST', `/${id}/graph/nodes`, {})).toEqual({
    status: 400,
    error: 'nodes array required',
  });
});

test('draws a large batch as a chain', async () => {
  const id = await create();
  // One transaction spares SQLite a commit for each of the 3000 rows.
  db.transaction(() => {
    for (let i = 0; i < 3000; i++) addEntry(id, `entry-${i}`, { batch: 'large' });
  })();
  // A chain needs one edge fewer than it has entries. Joining every pair would take 3000 × 2999 /
  // 2 = 4,498,500.
  expect((await call('GET', `/${id}/graph`)).edges).toHaveLength(2999);
});

test('hands over a whole library as an archive', async () => {
  const id = await create('年度 报告/2');
  writeFileSync(inLibrary(id, 'raw', '茶.txt'), 'tea');
  const response = await backend.request(`/api/libraries/${id}/export`);
  // The plain filename is an ASCII fallback made of the id; filename* carries the real name in
  // UTF-8. There the space and the slash both become underscores, while the folder inside the
  // archive keeps its space.
  expect(response.headers.get('content-disposition')).toBe(
    `attachment; filename="${id}.zip"; filename*=UTF-8''${encodeURIComponent('年度_报告_2.zip')}`,
  );
  const archive = await fromBufferPromise(Buffer.from(await response.arrayBuffer()));
  const names = (await Array.fromAsync(archive.eachEntry())).map(({ fileName }) => fileName);
  expect(names).toContain('年度 报告_2/raw/茶.txt');
  // An empty folder has to be in the archive too; the slash at the end marks it as one.
  expect(names).toContain('年度 报告_2/index/vectors/');

  // The library's row is still there, so this 404 speaks of the directory and not of the library.
  rmSync(inLibrary(id), { recursive: true });
  expect(await call('GET', `/${id}/export`)).toEqual({ status: 404, error: 'Library directory not found' });
});

// Ids of a wrong form get 400 before any library is looked up, where a well-formed unknown one
// gets 404.
test.each([
  ['GET', '/a%20b', undefined, 'Invalid library ID'],
  ['DELETE', '/a..b', undefined, 'Invalid library ID'],
  ['POST', '', { name: ' ' }, 'Library name is required'],
  ['POST', '', { name: 7 }, '"name" must be a text'],
])('refuses %s %s', async (method, path, body, error) => {
  expect(await call(method, path, body)).toEqual({ status: 400, error });
});

test('names the uploaded files that no run has come to, which can be taken back', async () => {
  const id = await create();
  await upload(
    id,
    [
      ['a.txt', 'Tea'],
      ['b.txt', 'Coffee'],
      ['c.epub', 'A book'],
    ],
    'first',
  );
  // Sorted, since the order in which a folder is listed isn't fixed.
  const waiting = async () => (await call('GET', `/${id}/waiting`)).files.sort();
  expect(await waiting()).toEqual([join('first', 'a.txt'), join('first', 'b.txt')]);
  // c.epub is of an unsupported kind and was never waiting, so naming it here doesn't delete it.
  await call('DELETE', `/${id}/waiting`, { files: [join('first', 'a.txt'), join('first', 'c.epub')] });
  expect(readdirSync(inLibrary(id, 'raw', 'first')).sort()).toEqual(['b.txt', 'c.epub']);
  // An entry for the file is enough to take it off the list.
  addEntry(id, 'coffee', { path: 'raw/first/b.txt' });
  expect(await waiting()).toEqual([]);
  expect(await call('GET', '/none/waiting')).toMatchObject({ status: 404 });
});

test('opens the files of libraries whose data folder has moved', async () => {
  const id = await create();
  writeFileSync(inLibrary(id, 'raw', 'a.txt'), 'still there');
  addEntry(id, 'moved', { path: `/earlier/place/libraries/${id}/raw/a.txt` });
  // The slash in front makes this count as absolute, so addEntry stores it unchanged.
  addEntry(id, 'windows', { path: `/C:\\Users\\me\\libraries\\${id}\\raw\\a.txt` });
  await backend.stop();
  // The second backend starts on the same data folder with the old paths already stored. It is
  // disposed of at the end of the test, even when an expectation fails.
  await using again = await startBackend({ dataDir: backend.dataDir });
  for (const entry of ['moved', 'windows']) {
    const { rawUrl } = await again.json(`/api/libraries/${id}/entries/${entry}`);
    expect(await (await again.request(rawUrl)).text()).toBe('still there');
  }
});
