/*
 * Runs the shell export through the HTTP API of a real test backend. The tests share one backend
 * and a second connection to its database, which they use to write rows directly. The first test
 * builds a business with every kind of reference and checks the definition part by part; the
 * others check what is refused. Each test makes its own businesses, so they don't depend on each
 * other's data.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../../../testing/backend.ts';
import { addTable, mapCalls, showMap } from '../../../../../testing/map.ts';

let backend: TestBackend;
let call: ReturnType<typeof mapCalls>;
let db: Database.Database;

beforeAll(async () => {
  backend = await startBackend({
    prepare(dataDir) {
      showMap(dataDir);
      // The heading of this document is the name that the first test expects for its data ref.
      const doc = join(dataDir, 'docs', 'rules');
      mkdirSync(doc, { recursive: true });
      writeFileSync(join(doc, 'README.md'), '# House rules\n\nBe kind.');
    },
  });
  call = mapCalls(backend);
  db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
});
afterAll(async () => {
  db.close();
  await backend[Symbol.asyncDispose]();
});

/** A business with two nodes in a pipeline. */
async function makeBusiness(name: string) {
  const { id } = await call('POST /businesses', { name });
  const { id: pipelineId } = await call('POST /pipelines', { businessId: id, name: 'Line' });
  const nodes: string[] = [];
  // The nodes are made one after another, so their order matches the names and nodes[0] is First.
  for (const node of ['First', 'Second'])
    nodes.push((await call('POST /nodes', { pipelineId, name: node })).id);
  return { id, first: nodes[0]!, second: nodes[1]! };
}
/**
 * The query includes its own question mark.
 */
const shellOf = (id: string, query = '') => call(`GET /businesses/${id}/shell${query}`);
const selects = (name: string) => ({ name, type: 'select', options: ['open', 'done'] });

// Things are deleted halfway through on purpose, to show which stale references are left out of
// the export without an error.
test('a business is described by keys, and unchanged it is the same again', async () => {
  const { id, first, second } = await makeBusiness('Sales');
  // The ids of the returned table lead from a field's name to its id.
  const orders = await addTable(backend, first, 'Orders', [selects('State'), { name: 'Note' }]);
  const items = await addTable(backend, first, 'Items', [
    { name: 'Order', type: 'relation', refTableId: orders.id, required: true },
  ]);
  // This table exists just to be deleted further down, after a dismissed suggestion and a mount
  // have come to name it.
  const gone = await addTable(backend, first, 'Gone', [{ name: 'x' }]);
  await call(`PUT /nodes/${second}/contract`, {
    contract: {
      consumes: [{ tableId: orders.id, state: 'done' }],
      produces: [{ tableId: items.id }],
      dismissed: [{ kind: 'consumes', tableId: gone.id }],
    },
  });
  const { id: refId } = await call('POST /data-refs', { businessId: id, kind: 'kb', refId: 'rules' });
  await call(`PUT /nodes/${second}/knowledge`, { policies: [{ dataRefId: refId, mode: 'required' }] });
  // The mount below gets no alias, so the title of this job becomes the name of the capability.
  const { id: jobId } = await backend.json('/api/jobs', { body: { title: 'Count' } });
  const { id: mountId } = await call('POST /mounts', { nodeId: first, itemType: 'workflow', itemId: jobId });
  // Inputs lead from a name to a field id, outputs from a field id to a value. State is deleted
  // later, so only the two entries for Note may survive.
  const mapping = {
    inputMapping: { note: orders.ids.Note, state: orders.ids.State },
    outputMapping: { [orders.ids.Note!]: '$text' },
  };
  // The same mapping is stored for a table that stays and for one that goes. COALESCE supplies an
  // object to start from, as json_set on NULL gives NULL, and json(?) stores the mapping as an
  // object instead of a string.
  for (const tableId of [orders.id, gone.id])
    db.prepare(
      'UPDATE map_mounts SET config_json = json_set(COALESCE(config_json, \'{"tables":{}}\'), ?, json(?)) WHERE id = ?',
    ).run(`$.tables."${tableId}"`, JSON.stringify(mapping), mountId);
  // The deletions have to come after the contract and the mapping were written; that is what
  // leaves ids in them that lead nowhere.
  await call(`DELETE /tables/${gone.id}`);
  await call(`DELETE /fields/${orders.ids.State}`);
  const other = await makeBusiness('Elsewhere');
  const { id: inner } = await call('POST /links', { fromNodeId: first, toNodeId: second, label: 'then' });
  // This link starts in another business and has no label, which tests both the incoming direction
  // and the fallback name.
  const { id: outer } = await call('POST /links', { fromNodeId: other.first, toNodeId: second });

  const answer = await shellOf(id, '?version=2.0.0-beta.1');
  expect(answer).toMatchObject({
    success: true,
    includesProductionFacts: false,
    verification: { status: 'not_run' },
  });
  // The definition is taken out so that the rest of the release can be compared exactly.
  const { definition, ...release } = answer.release;
  expect(release).toEqual({
    shellId: `local:${id}`,
    version: '2.0.0-beta.1',
    releaseId: expect.stringMatching(/^sha256:[0-9a-f]{64}$/),
  });
  const [business] = definition.businesses;
  expect(business).toMatchObject({ key: id, name: 'Sales', pipelines: [{ name: 'Line' }] });
  // Nothing here came from a package, so the keys equal the ids. The dismissed list is empty
  // because its one table was deleted.
  expect(business.pipelines[0].nodes[1]).toEqual({
    key: second,
    name: 'Second',
    description: null,
    executionMode: null,
    contract: {
      consumes: [{ tableKey: orders.id, state: 'done' }],
      produces: [{ tableKey: items.id }],
      dismissed: [],
    },
    knowledge: [{ dataRefKey: refId, mode: 'required', query: null }],
  });
  // Items was added second, hence index 1. Its relation field names Orders by key.
  expect(definition.tables[1]).toEqual({
    key: items.id,
    businessKey: id,
    name: 'Items',
    icon: null,
    nodeKey: first,
    fields: [
      {
        key: items.ids.Order,
        name: 'Order',
        type: 'relation',
        options: null,
        refTableKey: orders.id,
        required: true,
      },
    ],
  });
  expect(definition.dataRefs).toEqual([{ key: refId, kind: 'kb', name: 'House rules' }]);
  const note = orders.ids.Note!;
  // Of the two stored tables only Orders is left, and of its mapping only Note, since State and
  // Gone were deleted.
  expect(definition.capabilities).toEqual([
    {
      key: mountId,
      kind: 'workflow',
      name: 'Count',
      nodeKey: first,
      config: { tables: { [orders.id]: { inputMapping: { note }, outputMapping: { [note]: '$text' } } } },
    },
  ]);
  expect(definition.links).toEqual([{ key: inner, fromNodeKey: first, toNodeKey: second, label: 'then' }]);
  expect(definition.externalDependencies).toEqual([
    { kind: 'business_link', key: outer, required: false, name: '跨业务连线', direction: 'incoming' },
  ]);
  // The link within the business isn't listed; only the one that crosses its border counts as a
  // dependency.
  expect(answer.dependencies.external.map(({ kind, name }: any) => [kind, name])).toEqual([
    ['capability', 'Count'],
    ['data_ref', 'House rules'],
    ['business_link', '跨业务连线'],
  ]);
  // A second export with nothing changed in between must give the same releaseId.
  expect((await shellOf(id, '?version=2.0.0-beta.1')).release.releaseId).toBe(release.releaseId);
});

// In contrast to a deleted table, one that still exists in another business must make the export
// fail.
test('what names a table of another business keeps a business at home', async () => {
  const { id, first } = await makeBusiness('Bound');
  const other = await makeBusiness('Other');
  const table = await addTable(backend, other.first, 'Theirs', [{ name: 'x' }]);
  const contract = JSON.stringify({ consumes: [{ tableId: table.id }] });
  // The contract is written straight to the database, so the export meets the foreign table
  // whatever the API would accept.
  db.prepare('UPDATE map_nodes SET contract_json = ? WHERE id = ?').run(contract, first);
  expect(await shellOf(id)).toEqual({
    success: false,
    error: '环节「First」引用了导出范围外的表',
    code: 'SHELL_DEPENDENCY_MISSING',
    name: 'First',
  });
});

// Covers a version with two numbers, a business that doesn't exist and a logical key that isn't
// allowed.
test('refuses what it can not describe', async () => {
  const { id } = await makeBusiness('Versions');
  expect(await shellOf(id, '?version=1.0')).toMatchObject({ error: '壳版本必须使用语义化版本号' });
  expect((await backend.request('/api/map/businesses/nobody/shell')).status).toBe(404);
  // A logical key takes precedence over the id, so this value is what the export has to judge.
  db.prepare('UPDATE map_businesses SET logical_key = ? WHERE id = ?').run('../x', id);
  const answer = await backend.request(`/api/map/businesses/${id}/shell`);
  expect([answer.status, ((await answer.json()) as any).code]).toEqual([400, 'INVALID_LOGICAL_KEY']);
});
