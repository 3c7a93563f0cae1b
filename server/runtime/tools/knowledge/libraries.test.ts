/*
 * Runs the library tools as an agent would call them, through `call`, against a real database and
 * real files, and compares the exact texts that the agent gets back. The tests share one database,
 * one temporary folder of source files and one list of announced events. Each test makes a library
 * of its own and passes its id to the later calls. Order matters: the first test expects that
 * there is no library yet, and the last one compares the entry rows that the earlier tests have
 * left before and after its refused calls.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { LIBRARIES_DIR } from '../../../config.ts';
import { addListener } from '../../../events/sse.ts';
import { initDb, queryAll } from '../../../models/db.ts';
import { endEmbeddings } from '../../embeddings/index.ts';

initDb();
const { call } = agentTools();
/**
 * Gathers the events of all tests as pairs of name and data, so expectations look for a pair that
 * holds the library's own id instead of counting events.
 */
const heard: unknown[] = [];
const stopListening = addListener((event, data) => heard.push([event, data]));
const files = mkdtempSync(join(tmpdir(), 'files-'));
// The promise is returned so that vitest waits until the embeddings have ended.
afterAll(() => {
  stopListening();
  rmSync(files, { recursive: true });
  return endEmbeddings();
});

/**
 * Writes a source file outside every library. The name may contain a folder, which is made first;
 * a second call with the same name overwrites the text, which is how a changed source is played.
 */
function store(name: string, text: string): string {
  const file = join(files, name);
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, text);
  return file;
}

/**
 * Takes the new id from the end of the tool's answer. If creation was refused, nothing matches and
 * the test stops here with a TypeError.
 */
const create = async (name: string) => /id: (.+)$/.exec(await call('create_library', { name }))![1]!;

test('an agent makes a library, fills it, finds something in it and tidies up', async () => {
  // Holds only while no library exists, so this test has to come before the others.
  expect(await call('list_libraries')).toBe('No data graphs found.');
  const id = await create('Goods');
  expect(heard).toContainEqual(['library_created', { id, name: 'Goods' }]);
  expect(JSON.parse(await call('list_libraries'))).toEqual({
    libraries: [{ id, name: 'Goods', description: '', path: join(LIBRARIES_DIR, id) }],
  });
  // Created without a schema, the library still has one to read.
  expect(await call('get_library_schema', { library_id: id })).toContain('"primary_key": "id"');
  const schema = { library_id: id, schema_json_str: '{"fields":[]}' };
  expect(await call('update_library_schema', schema)).toBe(`Library ${id} schema updated.`);
  // The schema went in on one line and comes back indented by two spaces.
  expect(await call('get_library_schema', { library_id: id })).toBe('{\n  "fields": []\n}');
  expect(heard).toContainEqual(['library_updated', { libraryId: id }]);

  // One file that can be indexed, one whose content doesn't fit its ending, and one of a kind that
  // can't be read.
  const paths = [
    store('tea.md', '杭州仓库的茶叶库存在第三季度增长了百分之十二。'),
    store('cut.pdf', 'no PDF at all'),
    store('photo.heic', 'a photo'),
  ];
  const added = await call('add_to_library', {
    library_id: id,
    source_files_json: JSON.stringify(paths),
    batch_label: 'spring',
  });
  // All three names are listed because all three were copied, while the count covers just the one
  // that was indexed.
  expect(added).toBe(
    `Added 1 file(s) to library ${id}: tea.md, cut.pdf, photo.heic\nNot indexed: cut.pdf (The file is damaged, or not what its name says)\nNot indexed: photo.heic (Files of this kind can’t be read)`,
  );
  expect(heard).toContainEqual(['library_graph_updated', { libraryId: id }]);

  const filters_json = JSON.stringify({ batch_id: 'spring', content_summary: '茶叶' });
  const listed = await call('list_library_entries', { library_id: id, filters_json });
  // Without the `m` flag this pattern fits a single line only, so it also proves that the two
  // unread files have left no entry.
  const entryId = /^- (\S+): 杭州仓库.*\(file: tea\.md\)$/.exec(listed)![1]!;
  expect(JSON.parse(await call('get_library_entry', { library_id: id, entry_id: entryId }))).toMatchObject({
    source_path: join(LIBRARIES_DIR, id, 'raw', 'tea.md'),
    metadata: { filename: 'tea.md', media_type: 'text' },
  });
  // The full path, the path from the libraries folder and the bare file name must each lead to the
  // entry, both as a filter and as a keyword. The path is passed to `expect` so that a failure
  // names the spelling.
  for (const source_path of [
    join(LIBRARIES_DIR, id, 'raw', 'tea.md'),
    `libraries/${id}/raw/tea.md`,
    'tea.md',
  ]) {
    const byPath = { library_id: id, filters_json: JSON.stringify({ source_path }) };
    expect(await call('list_library_entries', byPath), source_path).toContain(entryId);
    const found = await call('search_library', { library_id: id, query: source_path, query_type: 'keyword' });
    expect(found, source_path).toContain(entryId);
  }
  const text = '杭州仓库的茶叶库存在第三季度增长了百分之十二。';
  // No score is expected in the answer: the hit was found by its words alone.
  expect(await call('search_library', { library_id: id, query: '第三季度' })).toBe(
    `1. [${entryId}] ${text}\n   Match: ${text}`,
  );
  expect(await call('search_libraries', { query: '库存' })).toBe(
    `1. [Goods] ${text} (library_id: ${id}, entry_id: ${entryId})\n   Match: ${text}`,
  );
  const resolve = (reference: string) => call('resolve_library_reference', { reference });
  // The reference may stand in the middle of a sentence, and the answer then holds the passage
  // without any ids.
  expect(await resolve(`Look at [[library:${id}|query:百分之十二]]!`)).toBe(`1. ${text}`);
  expect(JSON.parse(await resolve(`[[library:${id}]]`))).toEqual({ id, name: 'Goods', description: '' });

  expect(await call('delete_library_entry', { library_id: id, entry_id: entryId })).toBe(
    `Entry ${entryId} deleted from library ${id}.`,
  );
  expect(await call('search_library', { library_id: id, query: '第三季度' })).toBe(
    'No matching entries found.',
  );
  // Leaves tea.md, photo.heic and the new coffee.md in the raw folder. Only coffee.md is indexed;
  // the other two count as unchanged, though the entry of one was deleted and the other never had
  // one.
  rmSync(join(LIBRARIES_DIR, id, 'raw', 'cut.pdf'));
  writeFileSync(join(LIBRARIES_DIR, id, 'raw', 'coffee.md'), 'Coffee');
  expect(await call('auto_index_library', { library_id: id })).toBe(
    `Auto-index completed for library ${id}: 1 file(s) indexed, 2 unchanged skipped.`,
  );
  // The rebuild takes up coffee.md alone, as tea.md stays deleted.
  expect(await call('update_library_index', { library_id: id })).toBe(
    `Library ${id} index rebuilt: 1 file(s) re-embedded.`,
  );
});

test('files of one name from different folders stay apart, and each replaces its own copy', async () => {
  const library_id = await create('Contracts');
  const add = (...paths: string[]) =>
    call('add_to_library', { library_id, source_files_json: JSON.stringify(paths) });
  const find = (query: string) => call('search_library', { library_id, query, query_type: 'keyword' });
  const [li, wang] = [store('li/contract.md', 'Li pays 100'), store('wang/contract.md', 'Wang pays 200')];
  // Both files are called contract.md, so the second copy gets a number, and its source is named
  // because the agent couldn't tell otherwise which one it is.
  expect(await add(li, wang)).toBe(
    `Added 2 file(s) to library ${library_id}: contract.md, contract-2.md (from ${wang})`,
  );
  // The same path with a new text has to replace contract-2.md. Li's copy must stay as it was, and
  // no third entry may appear.
  store('wang/contract.md', 'Wang pays 300');
  await add(wang);
  expect(await find('Li pays')).toContain('Li pays 100');
  expect(await find('Wang pays')).toContain('Wang pays 300');
  expect((await call('list_library_entries', { library_id })).split('\n')).toHaveLength(2);
  // Two entries with a limit of 1 give one entry and the notice.
  expect(await call('list_library_entries', { library_id, limit: 1 })).toMatch(/\n\(There are more/);
});

test('what an agent has deleted stays away until it is added again', async () => {
  const library_id = await create('Old prices');
  const path = store('prices.md', 'Tea costs 5');
  const source_files_json = JSON.stringify([path]);
  // Reads what stands between "- " and the colon on each line. An empty library is answered by a
  // sentence without such lines, hence the fallback to an empty list.
  const ids = async () => (await call('list_library_entries', { library_id })).match(/(?<=^- )[^:]+/gm) ?? [];
  await call('add_to_library', { library_id, source_files_json });
  const [entry_id] = await ids();
  const { source_path } = JSON.parse(await call('get_library_entry', { library_id, entry_id }));
  await call('delete_library_entry', { library_id, entry_id });
  // Neither the quick run nor the full rebuild may bring the entry back, although its raw file is
  // still there.
  for (const tool of ['auto_index_library', 'update_library_index']) {
    expect(await call(tool, { library_id })).toContain('0 file(s)');
    expect(await ids()).toEqual([]);
  }
  expect(readFileSync(source_path, 'utf8')).toBe('Tea costs 5');
  // Adding counts as a new wish for the file, whether it comes from the original path or from the
  // copy inside the library. Each round deletes the entry again, so the next one starts without
  // it.
  for (const again of [path, source_path]) {
    await call('add_to_library', { library_id, source_files_json: JSON.stringify([again]) });
    const [id] = await ids();
    expect(id).toBeTruthy();
    await call('delete_library_entry', { library_id, entry_id: id });
  }
});

test('says what it needs, and changes nothing', async () => {
  const id = await create('Other');
  // Rows of the earlier tests are included, so a change to another library would show as well.
  const before = queryAll('SELECT * FROM library_entries');
  // Each case holds a tool, its arguments and the beginning of the answer. The rest may vary, such
  // as the list of known libraries.
  const cases: [string, object, string][] = [
    ['create_library', { name: 'X', schema_json_str: '{' }, 'Error creating library: '],
    [
      'update_library_schema',
      { library_id: '../x', schema_json_str: '{}' },
      'Error: Library ../x not found. Libraries: ',
    ],
    [
      'add_to_library',
      { library_id: id, source_files_json: '[]' },
      'Error: source_files_json must be a non-empty JSON array',
    ],
    [
      'add_to_library',
      { library_id: id, source_files_json: '["/no/file"]' },
      'Error: File not found: /no/file',
    ],
    [
      'add_to_library',
      { library_id: id, source_files_json: '["/etc/passwd"]' },
      'Error adding to library: Access denied',
    ],
    ['list_library_entries', { library_id: id }, 'No entries found.'],
    [
      'list_library_entries',
      { library_id: id, filters_json: '{"filename":"a"}' },
      'Error: entries have no filename. Filters: source_path, content_summary, batch_id',
    ],
    [
      'add_to_library',
      { library_id: id, source_files_json: JSON.stringify([files]) },
      `Error: Not a file: ${files}`,
    ],
    ['list_library_entries', { library_id: 'Other' }, 'Error: Library Other not found. Libraries: '],
    ['list_library_entries', { library_id: id, filters: { size: 1 } }, 'Error: entries have no size. '],
    ['get_library_entry', { library_id: id, entry_id: 'e' }, `Error: Entry e not found in library ${id}.`],
    ['delete_library_entry', { library_id: id, entry_id: 'e' }, 'Error: Entry e not found.'],
    ['auto_index_library', { library_id: 'a/b' }, 'Error: Library a/b not found. Libraries: '],
    ['auto_index_library', { library_id: id }, `Auto-index completed for library ${id}: 0 file(s) indexed.`],
    ['update_library_index', { library_id: 'none' }, 'Error: Library none not found. Libraries: '],
    ['resolve_library_reference', { reference: '[[library:a_b]]' }, 'Error: Invalid reference format.'],
    ['resolve_library_reference', { reference: '[[library:none]]' }, 'Error: Library none not found.'],
  ];
  // The answers contain dots and brackets, which have to be escaped to be matched as they stand.
  for (const [tool, args, answer] of cases) {
    expect(await call(tool, args), tool).toMatch(new RegExp(`^${RegExp.escape(answer)}`));
  }
  expect(queryAll('SELECT * FROM library_entries')).toEqual(before);
});
