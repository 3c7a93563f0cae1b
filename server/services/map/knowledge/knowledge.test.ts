/*
 * Follows knowledge from the assembly of a snapshot, through its storage with an execution, to the
 * look-ups of a run, with a real database and real files. One library is laid down for all tests,
 * while each test gets a business and a node of its own. The last two tests need none of that:
 * they call paging and stable serialisation directly.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { DATA_DIR, LIBRARIES_DIR } from '../../../config.ts';
import { initDb, queryRun } from '../../../models/db.ts';
import { createExecution } from '../../../models/jobExecutions.ts';
import { listKnowledgeCalls } from '../../../models/knowledgeCalls.ts';
import { getSnapshot } from '../../../models/knowledgeSnapshots.ts';
import type { KnowledgeSnapshot } from '../../../shared/records/nodeKnowledge.ts';
import { createDoc } from '../../knowledge/index.ts';
import * as map from '../index.ts';
import { readPage } from './page.ts';
import { stableStringify } from './query.ts';

beforeAll(() => {
  initDb();
  queryRun(`INSERT INTO libraries (id, name, path) VALUES ('prices', 'Prices', '')`);
  // Both rows belong to the same library, but the source path of the second lies outside the
  // library's folder. That lets a later read show that only its summary comes back.
  const entry = `INSERT INTO library_entries (id, library_id, source_path, content_summary) VALUES (?, 'prices', ?, ?)`;
  queryRun(entry, ['tea', 'libraries/prices/raw/tea.txt', 'Tea costs five']);
  queryRun(entry, ['secret', 'config/secret.txt', 'Tea is secret']);
  mkdirSync(join(LIBRARIES_DIR, 'prices', 'raw'), { recursive: true });
  mkdirSync(join(DATA_DIR, 'config'), { recursive: true });
  // In latin1 the é is a single byte that is not valid UTF-8, so reading it back as "Maté" depends
  // on the decoding. The final line break makes a third, empty line.
  writeFileSync(join(LIBRARIES_DIR, 'prices/raw/tea.txt'), 'Green tea\nMaté\n', 'latin1');
  writeFileSync(join(DATA_DIR, 'config/secret.txt'), 'key');
});

let [businessId, nodeId] = ['', ''];
let count = 0;
// Policies hang on the node, so a fresh one keeps a test from seeing what an earlier one has set.
beforeEach(() => {
  ({ id: businessId } = map.createBusiness({ name: `Shop ${++count}` }));
  nodeId = map.createNode(map.createPipeline(businessId, { name: 'Sales' }), { name: 'Offers' });
});

const addDoc = (content: string, alias?: string): string =>
  map.addDataRef(businessId, { kind: 'kb', refId: createDoc({ title: 'Rules', content }).id, alias });
const assemble = (contextLimit?: number) => map.assembleKnowledge({ nodeId, contextLimit });

/** A run that knows what its node says now. */
async function startRun() {
  const knowledge = await assemble();
  const { id: executionId } = createExecution('job', null, { nodeId, knowledge });
  return { executionId, nodeId, caller: 'execution' as const };
}

test('every run begins with the required knowledge, whole, or does not begin', async () => {
  expect(await assemble()).toMatchObject({
    status: 'disabled',
    promptBlock: '',
    budget: { contextLimit: 128_000 },
  });

  const dataRefId = addDoc(`Discounts are ${'very '.repeat(20)}rare.`, 'Rules');
  const policy = { dataRefId, mode: 'required', query: 'discounts are' };
  map.replaceNodeKnowledge(nodeId, [policy]);
  const ready = await assemble();
  expect(ready).toMatchObject({
    status: 'ready',
    error: null,
    required: [{ status: 'ok', sources: [{ contentHash: expect.stringMatching(/^sha256:[0-9a-f]{64}$/) }] }],
  });
  expect(ready.promptBlock).toMatch(
    /^\[MANDATORY KNOWLEDGE\]\n.*\n\[MANDATORY REF dataRefId=\S+ alias=Rules\]\n\[SOURCE .* chunkId=\S*\]\nDiscounts are very[\s\S]*\n\[\/SOURCE\]\n\[\/MANDATORY REF\]\n\[\/MANDATORY KNOWLEDGE\]$/,
  );
  // The limit is rounded down to 500, which leaves floor(500 × 0.35) = 175 tokens for knowledge.
  // The only source doesn't fit with its frame, so it is taken out again, counted as omitted, and
  // the block stays empty.
  expect(await assemble(500.9)).toMatchObject({
    status: 'error',
    promptBlock: '',
    budget: { contextLimit: 500, omittedCount: 1 },
    error: `Required knowledge Rules (${dataRefId}) cannot fit one complete source within the knowledge budget`,
  });
  // The policy names its own words, so a search without hits is a failure here and doesn't fall
  // back to the beginning of the document.
  map.replaceNodeKnowledge(nodeId, [{ ...policy, query: 'refunds' }]);
  expect((await assemble()).error).toBe(`Required knowledge Rules (${dataRefId}) returned no usable sources`);
});

test('a document that the user has named no words for is known from its beginning, as far as there is room', async () => {
  // Without a query the search uses "Node: Offers", which matches nothing in these lines, so the
  // passages are read from the beginning. That way is not held to the 8 hits of a search.
  const words = Array.from({ length: 60 }, (_, at) => `Line ${at} about returns and refunds of every kind.`);
  const dataRefId = addDoc(words.join('\n\n'));
  map.replaceNodeKnowledge(nodeId, [{ dataRefId, mode: 'required' }]);
  const all = await assemble();
  expect(all).toMatchObject({ status: 'ready', required: [{ omittedCount: 0 }] });
  const textOf = ({ required }: KnowledgeSnapshot) =>
    required[0]!.sources.map(({ snippet }) => snippet).join('\n\n');
  expect(textOf(all)).toBe(words.join('\n\n'));
  // The budget is now 2000 × 0.35 = 700 tokens. Once one passage doesn't fit, the later ones are
  // left out too, even if they are shorter; otherwise the text would have gaps and startsWith
  // would fail.
  const some = await assemble(2000);
  expect(some).toMatchObject({ status: 'ready', required: [{ degraded: true }] });
  expect(words.join('\n\n').startsWith(textOf(some))).toBe(true);
});

test('the agents of a run look things up where the node allowed it when the run began', async () => {
  const required = addDoc('Discounts are rare.');
  const prices = map.addDataRef(businessId, { kind: 'library', refId: 'prices' });
  const onDemand = { dataRefId: prices, mode: 'on_demand' };
  map.replaceNodeKnowledge(nodeId, [{ dataRefId: required, mode: 'required', query: 'rare' }, onDemand]);
  const run = await startRun();
  // The run isn't told.
  map.replaceNodeKnowledge(nodeId, []);

  // The policies have just been removed, so this list can only come from the snapshot stored with
  // the execution. The query is the fallback, made of the node's name alone as there is no
  // description, input or variables.
  expect(map.listOnDemand(run)).toMatchObject([{ dataRefId: prices, query: 'Node: Offers' }]);
  const search = (dataRefId: string, query: string) => map.searchOnDemand(run, { dataRefId, query });
  expect(await search(prices, 'costs')).toMatchObject({
    status: 'ok',
    text: `[1] dataRefId=${prices} kind=library refId=prices entryId=tea chunkId=\nTea costs five`,
  });
  expect((await search(prices, ' ')).text).toBe('On-demand knowledge query must not be empty');
  // This reference is in the same snapshot, but as required knowledge, and that alone doesn't open
  // it to look-ups.
  expect((await search(required, 'rare')).text).toBe(
    `Knowledge reference is not allowed for on-demand search: ${required}`,
  );
  const read = (entryId: string | null, offset = 0) =>
    map.readOnDemand(run, { dataRefId: prices, entryId, offset, limit: 1 });
  const header = `[SOURCE dataRefId=${prices} entryId=tea; lines`;
  expect((await read('tea', 1)).text).toBe(`${header} 2-2/3; nextOffset=2; truncated=true]\nMaté`);
  // An offset equal to the line count is the regular end of reading and gives an empty page; one
  // more is an error.
  expect(await read('tea', 3)).toMatchObject({ status: 'empty', sources: [] });
  expect((await read('tea', 4)).error).toContain('Read offset 4 exceeds document line count 3');
  expect((await read(null)).error).toContain('entryId is required for library on-demand reads');
  // A row can name any file.
  expect((await read('secret')).text).toContain('\nTea is secret');

  // Refused and failed look-ups are recorded as well, in the order they were made. The blank
  // search is kept with its trimmed query, and the read without an entry is named after the
  // library instead.
  expect(listKnowledgeCalls(run.executionId).map(({ status, query }) => [status, query])).toEqual([
    ['ok', 'costs'],
    ['error', ''],
    ['error', 'rare'],
    ['ok', 'read:tea:offset=1:limit=1'],
    ['empty', 'read:tea:offset=3:limit=1'],
    ['error', 'read:tea:offset=4:limit=1'],
    ['error', 'read:prices:offset=0:limit=1'],
    ['ok', 'read:secret:offset=0:limit=1'],
  ]);
  // The one source counted is that of the required document; what the agents found shows up among
  // the eight calls only.
  expect(map.readRun(run.executionId)).toMatchObject({
    knowledge: { counts: { required: 1, onDemand: 1, sources: 1 }, knowledgeCalls: { length: 8 } },
  });
  expect(map.listRuns(nodeId)[0]!.knowledge).not.toHaveProperty('required');
});

test('a run knows nothing for another node, nor by what another release has left', async () => {
  const { executionId } = await startRun();
  expect(getSnapshot(executionId, nodeId)?.status).toBe('disabled');
  // The execution has a snapshot, but it was made for another node, so asking with the wrong node
  // gives nothing.
  expect(getSnapshot(executionId, 'other')).toBeNull();
  const old = { ...(await assemble()), schemaVersion: 2 } as unknown as KnowledgeSnapshot;
  const { id } = createExecution('job', null, { nodeId, knowledge: old });
  expect(getSnapshot(id, nodeId)).toBeNull();
});

test('a page holds whole lines, but for one that is too long for any', async () => {
  const long = '茶'.repeat(30_000);
  // Each character takes 3 bytes, so the line has 90,000. The page ends at 65,536 bytes, which is
  // 21,845 characters and one stray byte; that byte is dropped, leaving 65,535.
  const first = await readPage([`${long}\nshort`]);
  expect([Buffer.byteLength(first.text), first.text.at(-1), first.end, first.lineTruncated]).toEqual([
    65_535,
    '茶',
    1,
    true,
  ]);
  // The first line fits with 40,000 bytes, while a second would bring the page to 80,001 with its
  // line break. It is left for the next page, not cut, hence end 1 without lineTruncated. The
  // empty text behind the last break is the fourth line.
  const lines = `${'x'.repeat(40_000)}\n`.repeat(3);
  // However the text is cut into pieces.
  const pieces = lines.match(/[\s\S]{1,7001}/g)!;
  expect(await readPage(pieces)).toEqual(await readPage([lines]));
  expect(await readPage(pieces)).toMatchObject({
    end: 1,
    totalLines: 4,
    truncated: true,
    lineTruncated: false,
  });
  // A limit of 0 counts as none given, so the page runs to the end.
  expect(await readPage(['a\nb'], 1, 0)).toMatchObject({ text: 'b', end: 2, truncated: false });
});

test('the same values are the same words, whatever their order', () => {
  // Members are sorted by name at each depth, while the items of the array keep their places. The
  // object inside itself is replaced by a marker, as JSON.stringify would throw on it.
  const circle: Record<string, unknown> = { b: 1, a: [0, { d: 1, c: 2 }] };
  circle.e = circle;
  expect(stableStringify(circle)).toBe('{"a":[0,{"c":2,"d":1}],"b":1,"e":"[Circular]"}');
});
