/*
 * Drives two running backends over HTTP, one with embedding models and one without, packs
 * libraries in one and takes them into the other. The answers are checked first, then what lies on
 * disk: library folders, the chunk database, stages and uploads. Both backends are shared by all
 * tests but the last, so libraries pile up and order matters: `lib-1` must stay absent until the
 * test that imports it without a conflict choice. The last test kills its own backend and starts
 * another on the same data directory. Whatever goes on after an answer is polled for.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { writeEmbeddingModels } from '../../../../testing/embeddingModels.ts';
import { zip } from '../../../../testing/files.ts';

let models: string;
/** It has embedding models, */
let home: TestBackend;
/** and the other workbench has none. */
let away: TestBackend;

// Both backends start once for the whole run; a test that needs a fresh or killable one must start
// its own.
beforeAll(async () => {
  models = mkdtempSync(join(tmpdir(), 'models-'));
  writeEmbeddingModels(models);
  home = await startBackend({ env: { VANTREL_MODELS_DIR: models } });
  // No models are found under this path, so files read here get chunks of text without vectors.
  away = await startBackend({ env: { VANTREL_MODELS_DIR: '/nowhere' } });
});
// The backends end first, as one of them was given the models folder that is deleted last.
afterAll(async () => {
  await home[Symbol.asyncDispose]();
  await away[Symbol.asyncDispose]();
  rmSync(models, { recursive: true });
});

/**
 * File names mapped to the text in them, for uploads as well as for the members of a zipped
 * package.
 */
type Files = Record<string, string>;

async function createLibrary(backend: TestBackend, name: string, files: Files): Promise<string> {
  const { id } = await backend.json('/api/libraries', { body: { name, description: 'of the shop' } });
  await addFiles(backend, id, files);
  return id;
}

/**
 * Uploads all files in one form under the same field name, then asks for them to be indexed; a
 * file's text can't be searched for before that.
 */
async function addFiles(backend: TestBackend, id: string, files: Files): Promise<void> {
  const form = new FormData();
  for (const [file, text] of Object.entries(files)) form.append('file', new Blob([text]), file);
  await backend.json(`/api/libraries/${id}/upload`, { body: form });
  await backend.json(`/api/libraries/${id}/auto-index`, { body: {} });
}

async function exportLibrary(backend: TestBackend, id: string): Promise<Blob> {
  const response = await backend.request(`/api/libraries/${id}/export-vnxlib`);
  expect(response.status).toBe(200);
  return response.blob();
}

/**
 * Gives back the status together with the body instead of expecting success, so that refusals can
 * be compared too. Without `conflict`, a library that exists already is answered with 409.
 */
async function importLibrary(backend: TestBackend, file: Blob | Buffer, conflict?: string) {
  const form = new FormData();
  // Wrapping the content in a new Blob lets an exported Blob and a zipped Buffer be sent in the
  // same way.
  form.append('file', new Blob([file as Blob]), 'library.vnxlib');
  if (conflict) form.append('conflict', conflict);
  const response = await backend.request('/api/libraries/import-vnxlib', { body: form });
  return { status: response.status, ...((await response.json()) as Record<string, any>) };
}

const folderOf = (backend: TestBackend, ...path: string[]) => join(backend.dataDir, 'libraries', ...path);
/**
 * Names the files found, in the order of the answer. Only the last segment of each filename is
 * kept, so a folder in front of it makes no difference to the tests.
 */
const find = async (backend: TestBackend, id: string, query: string): Promise<string[]> => {
  const body = { query, queryType: 'hybrid' };
  const { entries } = await backend.json(`/api/libraries/${id}/search`, { body });
  return entries.map((entry: any) => entry.metadata.filename.split('/').at(-1));
};
/**
 * Looks into the chunk database beside the running backend, read-only so that a test can't change
 * what the backend works on. The one parameter of the query is the library id.
 */
const read = (backend: TestBackend, query: string, id: string) => {
  const db = new Database(join(backend.dataDir, 'vectors.db'), { readonly: true });
  try {
    return db.prepare(query).all(id);
  } finally {
    // Closed also when the query fails, or the open handle would outlive the test.
    db.close();
  }
};
/**
 * Ordering by rowid makes the comparison of two workbenches cover the sequence of the chunks as
 * well. Vectors aren't selected, so a workbench without models can still match one that has them.
 */
const chunks = (backend: TestBackend, id: string) =>
  read(backend, 'SELECT entry_id, text, source_path FROM chunks WHERE library_id = ? ORDER BY rowid', id);

/**
 * Stages and uploads that are still there. The stages folder may not exist before the first
 * package, while the uploads folder has to, or the listing throws.
 */
const leftovers = (backend: TestBackend) => [
  ...(existsSync(folderOf(backend, '.packages')) ? readdirSync(folderOf(backend, '.packages')) : []),
  ...readdirSync(join(backend.dataDir, 'uploads')),
];

test('the keys of settings files in a library stay at home', async () => {
  const id = await createLibrary(home, 'Settings', { 'shop.env': 'SHOP_KEY=abc\nPORT=1' });
  await importLibrary(away, await exportLibrary(home, id));
  // Searched recursively and by the end of the name, so the test doesn't depend on the subfolder
  // in which the upload was put.
  const names = readdirSync(folderOf(away, id), { recursive: true }).map(String);
  const file = names.find(name => name.endsWith('shop.env'))!;
  // The line of the key stays with nothing after its equals sign, while the harmless `PORT=1`
  // comes through unchanged.
  expect(readFileSync(folderOf(away, id, file), 'utf8')).toBe('SHOP_KEY=\nPORT=1');
});

test('a library arrives whole in another workbench, is refused there, and then replaces the old one', async () => {
  const id = await createLibrary(home, '年度 报告', {
    '茶.txt': 'The harvest of oolong',
    'b.txt': 'Prices of pears',
  });
  // Relies on entries being listed in the order of the upload: the first is the tea file, the
  // second the pears.
  const [tea, pears] = (await home.json(`/api/libraries/${id}/entries`)).entries;
  // An edge drawn by hand can't be worked out from the files again, so it shows whether the
  // package carries the graph.
  const drawn = { source: tea.id, target: pears.id, type: 'manual' };
  await home.json(`/api/libraries/${id}/graph/edges`, { body: { edges: [drawn] } });
  const response = await home.request(`/api/libraries/${id}/export-vnxlib`);
  // The plain filename is the id, which is ASCII, and the encoded one carries the real name, with
  // its space turned into an underscore: `年度 报告` becomes `年度_报告.vnxlib`.
  expect(response.headers.get('content-disposition')).toBe(
    `attachment; filename="${id}.vnxlib"; filename*=UTF-8''${encodeURIComponent('年度_报告.vnxlib')}`,
  );
  const file = await response.blob();
  // Subscribed before the import, or `library_created` could be sent while nobody listens.
  const events = await away.events();
  expect(await importLibrary(away, file)).toEqual({
    status: 200,
    success: true,
    id,
    name: '年度 报告',
    overwritten: false,
  });
  expect(await events.next('library_created')).toEqual({ id, name: '年度 报告' });
  expect(await find(away, id, 'oolong')).toEqual(['茶.txt']);
  expect(chunks(away, id)).toEqual(chunks(home, id));
  const [there, here] = await Promise.all(
    [away, home].map(backend => backend.json(`/api/libraries/${id}/entries`)),
  );
  // Source paths lie in the data directory of each workbench and must differ, so they are blanked
  // here and checked on their own below.
  const withoutPaths = (entry: any) => ({ ...entry, sourcePath: null });
  expect(there.entries.map(withoutPaths)).toEqual(here.entries.map(withoutPaths));
  expect(there.entries[0].sourcePath).toContain(folderOf(away, id, 'raw'));
  const edges = async () => (await away.json(`/api/libraries/${id}/graph`)).edges;
  await expect.poll(edges).toEqual([drawn]);

  // A file that the package doesn't have tells the library of this workbench from the packed one:
  // plums are found until the package has replaced it.
  await addFiles(away, id, { 'own.txt': 'Notes on plums' });
  expect(await importLibrary(away, file)).toEqual({
    status: 409,
    success: false,
    error: 'Library already exists',
    code: 'LIB_EXISTS',
    existingId: id,
    existingName: '年度 报告',
  });
  // The refused import has left the library as it was, with the added file still searchable.
  expect(await find(away, id, 'plums')).toEqual(['own.txt']);
  expect(await importLibrary(away, file, 'overwrite')).toMatchObject({ status: 200, overwritten: true });
  expect(await events.next('library_updated')).toEqual({ id });
  // Chunks of entries that the package doesn't name must go with them, or the search would still
  // find a deleted file.
  expect(await find(away, id, 'plums')).toEqual([]);
  expect(await find(away, id, 'oolong')).toEqual(['茶.txt']);
  expect(chunks(away, id)).toEqual(chunks(home, id));
  // Stages and uploads may be removed after the answer was sent, hence the polling.
  await expect.poll(() => leftovers(away)).toEqual([]);
  await expect.poll(() => leftovers(home)).toEqual([]);
});

// Goes the other way round: chunks are packed as text alone, can be searched on arrival, and gain
// their vectors in the background.
test('what was read where there are no models arrives as it is, and gets its vectors here', async () => {
  const id = await createLibrary(away, 'Words', {
    'a.txt': 'Some words on apricots, which ripen in the valley long before the plums do',
  });
  const packed = await exportLibrary(away, id);
  expect(await importLibrary(home, packed)).toMatchObject({ status: 200 });
  expect(await find(home, id, 'apricots')).toEqual(['a.txt']);
  const ids = (backend: TestBackend) => read(backend, 'SELECT id FROM chunks WHERE library_id = ?', id);
  const vectors =
    'SELECT rowid FROM chunks_vec_text_rowids WHERE rowid IN (SELECT rowid FROM chunks WHERE library_id = ?)';
  // The one short file makes a single chunk, so one row here means that its vector has been added.
  await expect.poll(() => read(home, vectors, id).length).toBe(1);
  // The ids are still those of the workbench that packed the library, so gaining vectors hasn't
  // changed them.
  expect(ids(home)).toEqual(ids(away));
});

// The package has a manifest and a raw file but neither rows nor chunks, so the entry and its text
// can only come from the file itself.
test('files of which a package has nothing are read on arrival', async () => {
  const file = await zip({
    'manifest.json': JSON.stringify({
      ...{ format: 'vantrel-library', version: 1 },
      library: { id: 'new', name: 'New' },
    }),
    'libraries/new/raw/a.txt': 'A word on plums',
  });
  expect(await importLibrary(home, file)).toMatchObject({ status: 200 });
  await expect.poll(() => find(home, 'new', 'plums')).toEqual(['a.txt']);
});

describe('a package', () => {
  const library = { id: 'lib-1', name: 'Tea', description: '' };
  // Fields in `change` come last and win, so each case spoils one thing in a manifest that is
  // otherwise valid.
  const manifest = (change: object = {}) =>
    JSON.stringify({ format: 'vantrel-library', version: 1, library, ...change });
  const entry = (id: string, source_path: string) => ({ id, library_id: 'lib-1', source_path });
  // The list of libraries is empty, so the name of the imported library has to come from the
  // manifest.
  const rows = (...entries: object[]) => JSON.stringify({ libraries: [], entries });

  // Content that breaks the rules is answered with 400, JSON that can't be parsed with 500. The id
  // `kb` consists of allowed characters and is refused because it is reserved. The oversized
  // manifest is still valid JSON, as 1024 ** 2 spaces follow it, so nothing but its size can
  // refuse it.
  test.each<[string, Files, object]>([
    ['without a manifest', { 'a.txt': '' }, { status: 400, error: '无效的 .vnxlib 包：缺少 manifest.json' }],
    [
      'of another format',
      { 'manifest.json': manifest({ format: 'zip' }) },
      { status: 400, error: '无效的 .vnxlib 包：format 不是 vantrel-library' },
    ],
    [
      'that names a folder',
      { 'manifest.json': manifest({ library: { id: '../docs' } }) },
      { status: 400, error: '无效的 .vnxlib 包：图谱 id 非法' },
    ],
    [
      'that would replace the documents',
      { 'manifest.json': manifest({ library: { id: 'kb' } }) },
      { status: 400, error: '无效的 .vnxlib 包：图谱 id 非法' },
    ],
    [
      'with more than the memory takes',
      { 'manifest.json': `${manifest()}${' '.repeat(1024 ** 2)}` },
      { status: 400, error: '无效的 .vnxlib 包：manifest.json 过大' },
    ],
    ['with a damaged manifest', { 'manifest.json': '{' }, { status: 500, code: 'LIB_PACKAGE_DAMAGED' }],
    [
      'with damaged rows',
      { 'manifest.json': manifest(), 'libraries-dbrows.json': '{"entries":[{"id"' },
      { status: 500, code: 'LIB_PACKAGE_DAMAGED' },
    ],
  ])('%s is refused and leaves nothing', async (_name, files, answer) => {
    expect(await importLibrary(away, await zip(files))).toMatchObject({ success: false, ...answer });
    await expect.poll(() => leftovers(away)).toEqual([]);
    // No folder was made for the library, which the later import of `lib-1` without a conflict
    // choice also counts on.
    expect(existsSync(folderOf(away, 'lib-1'))).toBe(false);
  });

  test('that is no archive, or none at all, is refused', async () => {
    expect(await importLibrary(away, Buffer.from('a letter'))).toMatchObject({ status: 500, success: false });
    const nothing = await away.request('/api/libraries/import-vnxlib', { body: new FormData() });
    expect([nothing.status, await nothing.json()]).toEqual([
      400,
      { success: false, error: 'file is required' },
    ]);
  });

  // The package claims an entry id that a different library owns. `overwrite` only allows
  // replacing the library of the same id, so the import is refused even with it.
  test('takes no entry away from another library', async () => {
    const id = await createLibrary(away, 'Victim', { 'a.txt': 'Mine' });
    const [mine] = (await away.json(`/api/libraries/${id}/entries`)).entries;
    const file = await zip({
      'manifest.json': manifest(),
      'libraries-dbrows.json': rows(entry(mine.id, 'raw/a.txt')),
    });
    expect(await importLibrary(away, file, 'overwrite')).toMatchObject({
      status: 400,
      code: 'LIB_ENTRY_TAKEN',
    });
    // The entry still belongs to its first library.
    expect((await away.json(`/api/libraries/${id}/entries`)).total).toBe(1);
  });

  test('names files of its own library alone, also one of an earlier release', async () => {
    // Three of six rows survive. `own` is relative to the library, `old` is a whole Windows path
    // of which the part after `libraries\lib-1` counts, and `odd` only has fields of the wrong
    // type, which become null. `out` climbs with `..`, `whole` lies in no library, and `other`
    // lies in a different one.
    const file = await zip({
      'manifest.json': manifest(),
      'libraries-dbrows.json': rows(
        entry('own', 'raw/a.txt'),
        entry('old', 'C:\\Users\\me\\libraries\\lib-1\\raw\\b.txt'),
        entry('out', 'raw/../../../config/models.json'),
        entry('whole', '/etc/passwd'),
        entry('other', '/data/libraries/lib-2/raw/c.txt'),
        { ...entry('odd', 'raw/d.txt'), content_summary: { $gt: 1 }, created_at: [] },
      ),
      'libraries/lib-1/raw/a.txt': 'a',
      'libraries/lib-2/raw/stowaway.txt': 'a',
      'docs/stowaway/README.md': 'a',
    });
    expect(await importLibrary(away, file)).toMatchObject({ status: 200, name: 'Tea' });
    const { entries } = await away.json('/api/libraries/lib-1/entries');
    // Sorting goes by the joined text of each pair, so by id. The files of `odd` and `old` aren't
    // in the package; their entries are kept all the same.
    expect(entries.map((found: any) => [found.id, found.sourcePath]).sort()).toEqual([
      ['odd', folderOf(away, 'lib-1', 'raw', 'd.txt')],
      ['old', folderOf(away, 'lib-1', 'raw', 'b.txt')],
      ['own', folderOf(away, 'lib-1', 'raw', 'a.txt')],
    ]);
    // Members outside the folder of the package's own library are never put in place.
    expect(existsSync(folderOf(away, 'lib-2'))).toBe(false);
    expect(existsSync(join(away.dataDir, 'docs', 'stowaway'))).toBe(false);
  });
});

// `isStored` stands for the progress file: null means there is none, so the stage is dropped and
// the old library stays; false and true mean that the package was checked, so the next start
// finishes the import.
test.each([
  ['before its package was checked', null, 'old'],
  ['before its rows and files were in their place', false, 'new'],
  ['before its chunks were', true, 'new'],
])('an import that was cut off %s leaves one of the libraries, whole', async (_name, isStored, expected) => {
  await using backend = await startBackend({ env: { VANTREL_MODELS_DIR: '/nowhere' } });
  const id = await createLibrary(backend, 'Old', { 'old.txt': 'An old harvest' });
  const package_ = folderOf(backend, '.packages', 'cut-off', 'package');
  const library = { id, name: 'New', description: '' };
  const entries = [
    { id: 'new-1', library_id: id, source_path: 'raw/new.txt', metadata_json: '{"filename":"new.txt"}' },
  ];
  // Killed so that it can't tidy up, and before the stage is written, so that only the next start
  // comes across it.
  await backend.stop('SIGKILL');
  mkdirSync(join(package_, 'libraries', id, 'raw'), { recursive: true });
  writeFileSync(
    join(package_, 'manifest.json'),
    JSON.stringify({ format: 'vantrel-library', version: 1, library }),
  );
  writeFileSync(join(package_, 'libraries-dbrows.json'), JSON.stringify({ entries }));
  writeFileSync(join(package_, 'libraries', id, 'raw', 'new.txt'), 'A new harvest');
  if (isStored !== null)
    writeFileSync(join(package_, '..', 'import.json'), JSON.stringify({ libraryId: id, isStored }));
  // With `isStored` true, rows and files must already be the new ones, so the test puts them there
  // by hand.
  if (isStored) {
    // As the step before has left it.
    rmSync(folderOf(backend, id), { recursive: true });
    mkdirSync(folderOf(backend, id, 'raw'), { recursive: true });
    writeFileSync(
      folderOf(backend, id, 'raw', 'new.txt'),
      readFileSync(join(package_, 'libraries', id, 'raw', 'new.txt')),
    );
    const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
    // The library has one entry, so the update turns it into the new one. Stored paths start at
    // the data directory, hence `libraries/<id>/raw/new.txt` where the package has `raw/new.txt`.
    db.prepare(
      'UPDATE library_entries SET id = ?, source_path = ?, metadata_json = ? WHERE library_id = ?',
    ).run('new-1', `libraries/${id}/raw/new.txt`, '{"filename":"new.txt"}', id);
    db.close();
  }
  // Started on the data directory of the killed backend, whose unfinished stage it finds there. It
  // is also disposed of first, as `await using` goes in reverse order.
  await using again = await startBackend({
    dataDir: backend.dataDir,
    env: { VANTREL_MODELS_DIR: '/nowhere' },
  });
  // Both texts contain "harvest", so the single file found tells which library is left, and a
  // mixture of the two would show as well.
  await expect.poll(() => find(again, id, 'harvest')).toEqual([`${expected}.txt`]);
  await expect.poll(() => leftovers(again)).toEqual([]);
});
