/*
 * Tests the map's HTTP API against one backend that the whole file shares. `ask` sends a call and
 * gives status and body, `make` creates something and returns its id, and `makeNodes` builds a new
 * business with one pipeline and the named nodes. Records pile up in the shared backend, so tests
 * find their own by id and don't rely on how many there are. Where a change reaches the map
 * through an event, the test opens the event stream beforehand and waits for `map_updated` before
 * it reads the result.
 */
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { addJob } from '../../../testing/jobs.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
// Disposed by hand, because `await using` would end the backend with the function that started it.
afterAll(() => backend[Symbol.asyncDispose]());

const TEAM = { success: false, code: 'TEAM_SHELL_READ_ONLY', error: expect.stringContaining('团队业务孪生') };

/** Sends what is given and answers the status and the body. */
async function ask(call: string, body?: object): Promise<[number, any]> {
  // The call is cut at its space, so the path itself must not contain one. `'GET '` leaves an
  // empty path and so asks for the whole map at `/api/map`.
  const [method, path] = call.split(' ') as [string, string];
  const response = await backend.request(`/api/map${path}`, { method, body });
  return [response.status, await response.json()];
}
const make = async (what: string, body: object): Promise<string> => (await ask(`POST /${what}`, body))[1].id;

/**
 * Two businesses may not share a name, so the counter gives each one its own.
 */
let count = 0;
async function makeNodes(...names: string[]) {
  const businessId = await make('businesses', { name: `Business ${++count}` });
  const pipelineId = await make('pipelines', { businessId, name: 'Line' });
  const nodes: string[] = [];
  // Made one after another and not in parallel, so that the order on the map is that of the names
  // and `nodes[0]` belongs to the first name.
  for (const name of names) nodes.push(await make('nodes', { pipelineId, name }));
  return { businessId, pipelineId, nodes };
}

const namesIn = async (pipelineId: string): Promise<string[]> => {
  const [, { businesses }] = await ask('GET ');
  const pipelines = businesses.flatMap((business: any) => business.pipelines);
  const pipeline = pipelines.find(({ id }: any) => id === pipelineId);
  return pipeline.nodes.map(({ name }: any) => name);
};

test('nodes keep the order that they are given, in one pipeline and between two', async () => {
  const { businessId, pipelineId, nodes } = await makeNodes('a', 'b', 'c');
  const other = await make('pipelines', { businessId, name: 'Other' });
  // Moving a node into the pipeline it is already in puts it at the end: a, b, c becomes b, c, a.
  await ask(`POST /nodes/${nodes[0]}/move`, { pipelineId });
  expect(await namesIn(pipelineId)).toEqual(['b', 'c', 'a']);
  // Opened only now, after the earlier changes and before the move whose event is awaited.
  const events = await backend.events();
  await ask(`POST /nodes/${nodes[1]}/move`, { pipelineId: other });
  expect(await events.next('map_updated')).toEqual({});
  expect([await namesIn(pipelineId), await namesIn(other)]).toEqual([['c', 'a'], ['b']]);
});

test('a business goes with its tables, unless somebody else names one of them', async () => {
  const { businessId, pipelineId, nodes } = await makeNodes('a', 'b');
  const table = { nodeId: nodes[0], name: 'Topics', fields: [{ name: 'Title' }] };
  const tableId = await make('tables', table);
  // Both go together, wherever the second one was made.
  const own = [{ name: 'Topic', type: 'relation', refTableId: tableId }];
  await make('tables', { nodeId: nodes[1], name: 'Shots', fields: own });
  // Deleting the node does not delete the table `Shots`, whose relation still points at `Topics`.
  // The business can go later all the same, as both tables belong to it.
  await ask(`DELETE /nodes/${nodes[1]}`);
  const outside = await makeNodes('c');
  const strange = await make('tables', { nodeId: outside.nodes[0], name: 'Notes', fields: own });

  // `toMatchObject` wants arrays of equal length, so exactly one relation is reported: that of
  // `Notes`, which hangs on a node of the other business. The one from `Shots` does not count.
  const [status, refusal] = await ask(`DELETE /businesses/${businessId}`);
  expect([status, refusal]).toMatchObject([
    409,
    {
      error: '表被引用，不可删除：relation 字段 1 处（「Notes.Topic」）',
      refs: { contracts: [], hooks: [], relationFields: [{ table_id: strange }] },
    },
  ]);
  // The refused deletion has taken nothing away: the pipeline still has `a`, and `b` was deleted
  // before.
  expect(await namesIn(pipelineId)).toEqual(['a']);
  await ask(`DELETE /tables/${strange}`);
  // With `Notes` gone, nothing outside refers to the tables and the same call succeeds. A second
  // one answers 404, since the business no longer exists.
  expect(await ask(`DELETE /businesses/${businessId}`)).toEqual([200, { success: true }]);
  expect(await ask(`DELETE /businesses/${businessId}`)).toEqual([
    404,
    { success: false, error: '业务不存在' },
  ]);
  expect((await ask(`GET /tables?businessId=${businessId}`))[1].tables).toEqual([]);
});

test('a business stays as long as a node of another one has a table in it', async () => {
  const { businessId, pipelineId, nodes } = await makeNodes('Sales');
  await make('tables', { nodeId: nodes[0], name: 'Orders', fields: [{ name: 'Title' }] });
  const other = await makeNodes('Bank');
  // The node now stands in the other business, but its table still belongs to the first one.
  // Deleting the first would take the table away from a node that remains, so it is refused.
  await ask(`POST /nodes/${nodes[0]}/move`, { pipelineId: other.pipelineId });
  const remove = () => ask(`DELETE /businesses/${businessId}`);
  expect(await remove()).toMatchObject([
    409,
    {
      code: 'TABLE_REFERENCED',
      error: '表被引用，不可删除：表「Orders」位于其他业务的环节「Sales」',
      refs: { nodes: [{ id: nodes[0], name: 'Sales' }] },
    },
  ]);
  // Back in its own business, the node no longer stands in the way.
  await ask(`POST /nodes/${nodes[0]}/move`, { pipelineId });
  expect(await remove()).toEqual([200, { success: true }]);
});

// Each row holds a call, its body, and the status and error expected. `' Twice '` shows that names
// are compared after trimming, and the row with `a` at both ends shows that a link from a node to
// itself is refused with the same words as a missing end.
test.each<[string, object, number, string]>([
  ['POST /businesses', { name: ' ' }, 400, 'name required'],
  ['POST /businesses', { name: ' Twice ' }, 409, '已存在同名业务「Twice」'],
  ['POST /businesses', { name: 5 }, 400, '"name" must be a text'],
  ['POST /links', { fromNodeId: 'a', toNodeId: 'a' }, 400, 'fromNodeId and toNodeId required'],
  ['POST /pipelines', { businessId: 'none', name: 'P' }, 400, 'business not found: none'],
  ['PATCH /nodes/none', { executionMode: 'auto' }, 400, 'executionMode must be manual or null'],
  ['PUT /nodes/none/knowledge', { policies: [] }, 400, 'node not found'],
  ['POST /tables', { fields: [] }, 400, 'nodeId required'],
  ['POST /tables', { nodeId: 'none', name: 'T' }, 400, 'node not found: none'],
])('%s with %j is refused with %i %s', async (call, body, status, error) => {
  // Runs before each row, so from the second row on it is refused itself as a duplicate. Its
  // answer is not looked at, as only the existence of the name matters.
  await ask('POST /businesses', { name: 'Twice' });
  expect(await ask(call, body)).toMatchObject([status, { success: false, error }]);
});

test('what a node says is not replaced by somebody who has not seen it', async () => {
  const { businessId, nodes } = await makeNodes('a');
  const [nodeId] = nodes;
  const tableId = await make('tables', { nodeId, name: 'Topics', fields: [{ name: 'Title' }] });
  const { id: refId } = await backend.json('/api/libraries', { body: { name: 'Files' } });
  const dataRefId = await make('data-refs', { businessId, kind: 'library', refId });
  const contract = { consumes: [{ tableId }], produces: [], dismissed: [] };
  const policies = [{ dataRefId, mode: 'required', query: null }];
  // The contract and the knowledge of a node follow the same rule, so both go through the same
  // steps: read, save, save again from the old reading, read.
  for (const [path, member, saved] of [
    [`/nodes/${nodeId}/contract`, 'contract', contract],
    [`/nodes/${nodeId}/knowledge`, 'policies', policies],
  ] as const) {
    const seen = (await ask(`GET ${path}`))[1][member];
    expect(await ask(`PUT ${path}`, { [member]: saved, replaces: seen })).toMatchObject([200, {}]);
    // Sends the same `replaces` as the save before it, which by now no longer matches what is
    // stored. That is what a second user with an outdated page would send, and the answer is 409.
    const late = await ask(`PUT ${path}`, { [member]: seen, replaces: seen });
    expect(late).toMatchObject([409, { success: false, code: 'NODE_CHANGED' }]);
    // The first save is still there, so the refused one has written nothing.
    expect((await ask(`GET ${path}`))[1][member]).toMatchObject(saved);
  }
});

test('what is deleted keeps its name on the map, and nothing goes on in its name', async () => {
  const { businessId, nodes } = await makeNodes('a');
  const [nodeId] = nodes;
  const agent = { name: 'Dan', role: 'Seller', goal: 'Sell' };
  const agentId = (await backend.json('/api/crewai/agents', { body: agent })).agent.id;
  const job = await addJob(backend, []);
  const library = await backend.json('/api/libraries', { body: { name: 'Catalogues' } });
  const doc = await backend.json('/api/docs', { body: { title: 'Price rules' } });
  // Mounted without an alias, and yet expected as `Dan` at the end, so the name must outlive the
  // agent it came from. The data refs below have no alias either.
  await make('mounts', { nodeId, itemType: 'agent', itemId: agentId });
  await make('mounts', { nodeId, itemType: 'workflow', itemId: job.id, alias: 'Compare' });
  await make('data-refs', { businessId, kind: 'library', refId: library.id });
  await make('data-refs', { businessId, kind: 'kb', refId: doc.id });

  // Opened after everything is mounted, so the events read in the loop come from the deletions and
  // not from the setup.
  const events = await backend.events();
  const remains = [`crewai/agents/${agentId}`, `jobs/${job.id}`, `libraries/${library.id}`, `docs/${doc.id}`];
  for (const path of remains) {
    await backend.request(`/api/${path}`, { method: 'DELETE' });
    // One event is awaited for each deletion, so the map has taken note of it before the next one
    // starts and before the result is read.
    await events.next('map_updated');
  }
  const [, { refs }] = await ask(`GET /nodes/${nodeId}/knowledge`);
  expect(refs.map(({ alias }: any) => alias)).toEqual(['Catalogues', 'Price rules']);
  const [, { businesses }] = await ask('GET ');
  const { pipelines } = businesses.find(({ id }: any) => id === businessId);
  expect(pipelines[0].nodes[0].mounts.map(({ alias }: any) => alias)).toEqual(['Dan', 'Compare']);
});

test('what is renamed has its new name on the map, unless it is called something else there', async () => {
  const { pipelineId, nodes } = await makeNodes('a', 'b');
  const agent = { name: 'Dan', role: 'Seller', goal: 'Sell' };
  const agentId = (await backend.json('/api/crewai/agents', { body: agent })).agent.id;
  const job = await addJob(backend, [], { title: 'Compare' });
  // This alias equals the agent's name at the time, so it counts as the name and follows it to
  // `Dana`. `Our seller` differs from the name and therefore stays, although it is the same agent.
  await make('mounts', { nodeId: nodes[0], itemType: 'agent', itemId: agentId, alias: 'Dan' });
  await make('mounts', { nodeId: nodes[0], itemType: 'workflow', itemId: job.id, alias: 'Compare' });
  await make('mounts', { nodeId: nodes[1], itemType: 'agent', itemId: agentId, alias: 'Our seller' });
  await backend.json(`/api/crewai/agents/${agentId}`, { method: 'PATCH', body: { name: 'Dana' } });
  await backend.json(`/api/jobs/${job.id}`, { method: 'PATCH', body: { title: 'Compare prices' } });
  const [, { businesses }] = await ask('GET ');
  const { nodes: shown } = businesses
    .flatMap((business: any) => business.pipelines)
    .find(({ id }: any) => id === pipelineId);
  const names = shown.flatMap(({ mounts }: any) => mounts.map(({ alias }: any) => alias));
  expect(names).toEqual(['Dana', 'Compare prices', 'Our seller']);
});

test('only the author of a shared business changes its structure', async () => {
  // The colons are escaped here, so this passes only if the guard decodes the address before it
  // looks for the id of a shared business.
  expect(await ask('DELETE /nodes/t%3Anode%3Ak')).toEqual([409, TEAM]);
  expect(await ask('POST /mounts', { nodeId: 't:node:k' })).toEqual([409, TEAM]);
  expect(await ask('DELETE /tables/t:table:k')).toEqual([409, TEAM]);
  // Reading is allowed, even at a node of a shared business.
  expect(await ask('GET /nodes/t:node:k/runs')).toEqual([200, { success: true, runs: [] }]);
  // Rows are not structure: the guard lets the change through, and the 404 comes from the route,
  // which finds no such row.
  expect(await ask('PATCH /rows/t:row:k:r', {})).toEqual([404, { success: false, error: 'row not found' }]);
});

test('shows the newest files of the jobs at a node, and nothing outside of their folders', async () => {
  const { nodes } = await makeNodes('a');
  const job = await addJob(backend, []);
  const mount = { nodeId: nodes[0], itemType: 'workflow', itemId: job.id };
  await make('mounts', mount);
  // The same item can hang at a node only once.
  expect(await ask('POST /mounts', mount)).toMatchObject([
    409,
    { success: false, error: '该条目已挂载到这个环节' },
  ]);
  const folder = join(backend.dataDir, 'app-data', job.id);
  mkdirSync(join(folder, 'a/b/c/d'), { recursive: true });
  // Sixty empty files, changed at second 0 to 59 of 1970, so that `f59` is the newest among them.
  for (let i = 0; i < 60; i++) {
    writeFileSync(join(folder, `f${i}`), '');
    utimesSync(join(folder, `f${i}`), i, i);
  }
  // These four are written now and so are newer than all of the `f` files. Since `f59` is expected
  // right behind `a/b/c/deep`, the other three must be missing from the list: one lies a folder
  // deeper, one is hidden, and one is `kv.json`.
  for (const name of ['a/b/c/deep', 'a/b/c/d/deeper', '.hidden', 'kv.json'])
    writeFileSync(join(folder, name), 'x');
  // A link that leads out of the job's folder to the data of the whole backend.
  symlinkSync(backend.dataDir, join(folder, 'out'));

  const [, { files }] = await ask(`GET /nodes/${nodes[0]}/outputs`);
  // Of the 61 files that qualify, the 50 newest are listed.
  expect([files.length, files[0].name, files[1].name]).toEqual([50, 'a/b/c/deep', 'f59']);
  const open = (path: string) => backend.request(`/api/map/nodes/${nodes[0]}/outputs/file?path=${path}`);
  const file = await open('a/b/c/deep');
  expect([await file.text(), file.headers.get('content-security-policy')]).toEqual(['x', 'sandbox']);
  // A path that climbs out and the folder's full path are refused with 400. One through the link
  // and one that does not exist both answer 404.
  const statuses = ['../x', folder, 'out/config/app.json', 'none'].map(
    async path => (await open(path)).status,
  );
  expect(await Promise.all(statuses)).toEqual([400, 400, 404, 404]);
});

test('shows what an app at a node has made, and not what it consists of', async () => {
  const { nodes } = await makeNodes('a');
  const { id } = await backend.json('/api/apps', { body: { title: 'Reports', ui: { type: 'composed' } } });
  await make('mounts', { nodeId: nodes[0], itemType: 'app', itemId: id });
  // Only the folder differs between these three; the listing leaves out what lies in `ui-vendor`
  // and `browser-shots`.
  for (const name of ['ui-vendor/page.js', 'browser-shots/1.png', 'results/report.md']) {
    const file = join(backend.dataDir, 'app-data', id, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  const [, { files }] = await ask(`GET /nodes/${nodes[0]}/outputs`);
  expect(files).toMatchObject([{ name: 'results/report.md' }]);
});

test('tells apart files of the same name that two jobs at a node have left', async () => {
  const { nodes } = await makeNodes('a');
  for (const [at, text] of ['one', 'two'].entries()) {
    const { id: itemId } = await addJob(backend, []);
    await make('mounts', { nodeId: nodes[0], itemType: 'workflow', itemId });
    const folder = join(backend.dataDir, 'app-data', itemId);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'report.md'), text);
    // Gives the files times of 0 and 1 seconds, so the order is certain: `two` is newer and is
    // listed first.
    utimesSync(join(folder, 'report.md'), at, at);
  }
  const outputs = `/nodes/${nodes[0]}/outputs`;
  // Both files are called `report.md`, so the path alone would not tell which is meant. The
  // `mtime` from the list is sent back to pick the right one.
  const texts = (await ask(`GET ${outputs}`))[1].files.map(async ({ name, mtime }: any) =>
    (await backend.request(`/api/map${outputs}/file?path=${name}&mtime=${mtime}`)).text(),
  );
  expect(await Promise.all(texts)).toEqual(['two', 'one']);
});
