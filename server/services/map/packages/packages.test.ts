/*
 * Runs two real backends, home and away, and sends businesses between them as package files
 * through the HTTP API. The first test makes the whole round trip; the others cover what an export
 * refuses, what an upload refuses and cleans up, and what a confirmation refuses while keeping the
 * upload. The backends are started once and shared, so businesses from earlier tests are still
 * there in later ones. The last test stops home and starts it again on the same data, so the
 * variable is reassigned on the way.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { fromBufferPromise } from 'yauzl';
import { startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { zip } from '../../../../testing/files.ts';
import { addTable, mapCalls, showMap } from '../../../../testing/map.ts';
import { canonicalStringify, createShellRelease } from '../../../shared/twinProtocol/index.ts';

let home: TestBackend;
let away: TestBackend;
/**
 * A file of 8 bytes in home's data folder, the size that the previews are expected to show.
 */
let example: string;

/**
 * Both backends get a document with the id "rules" but a title of their own, so a test can tell
 * the name that came with the package from the one found locally.
 */
const prepare = (title: string) => (dataDir: string) => {
  showMap(dataDir);
  const doc = join(dataDir, 'docs', 'rules');
  mkdirSync(doc, { recursive: true });
  writeFileSync(join(doc, 'README.md'), `# ${title}`);
};
beforeAll(async () => {
  home = await startBackend({ prepare: prepare('House rules') });
  away = await startBackend({ prepare: prepare('Their rules') });
  example = join(home.dataDir, 'order.txt');
  writeFileSync(example, 'An order');
});
afterAll(async () => {
  await home[Symbol.asyncDispose]();
  await away[Symbol.asyncDispose]();
});

/** A business whose second node takes over orders from the first, where an agent is on duty. */
async function makeShop(name: string) {
  const call = mapCalls(home);
  const { id } = await call('POST /businesses', { name });
  const { id: pipelineId } = await call('POST /pipelines', { businessId: id, name: 'Line' });
  // The nodes are created one after the other, as each await ends before the next begins. The
  // first test relies on this order when it takes the nodes apart again.
  const [sell, pack] = [
    (await call('POST /nodes', { pipelineId, name: 'Sell' })).id,
    (await call('POST /nodes', { pipelineId, name: 'Pack' })).id,
  ];
  const orders = await addTable(home, sell, 'Orders', [
    { name: 'State', type: 'select', options: [{ value: 'open' }, { value: 'done', terminal: true }] },
    { name: 'Note', required: true },
  ]);
  // Pack consumes the orders in state "done", the one marked as terminal. This is the reference
  // that has to point at the new table after an import.
  await call(`PUT /nodes/${pack}/contract`, {
    contract: { consumes: [{ tableId: orders.id, state: 'done' }] },
  });
  const { id: refId } = await call('POST /data-refs', { businessId: id, kind: 'kb', refId: 'rules' });
  await call(`PUT /nodes/${pack}/knowledge`, { policies: [{ dataRefId: refId, mode: 'required' }] });
  await call('POST /mounts', { nodeId: sell, itemType: 'agent', itemId: 'agent-101-gongzuo' });
  // A row with content that must stay at home; the first test expects the imported table to have
  // no rows.
  await call(`POST /tables/${orders.id}/rows`, { values: { [orders.ids.Note!]: 'secret customer' } });
  return { id, orders };
}

/**
 * The default is looked up at each call, so it finds the new home after the restart in the last
 * test.
 */
const exportShop = (id: string, body: object = {}, backend = home) =>
  backend.request(`/api/map/businesses/${id}/export`, { body });

async function upload(backend: TestBackend, file: Blob | Buffer) {
  const form = new FormData();
  form.append('file', new Blob([file as Blob]), 'x.vnxmap');
  const response = await backend.request('/api/map/import', { body: form });
  return { status: response.status, ...((await response.json()) as any) };
}
async function confirm(backend: TestBackend, tmpDir: string, choices: object) {
  const response = await backend.request('/api/map/import/confirm', { body: { tmpDir, choices } });
  return { status: response.status, ...((await response.json()) as any) };
}
/**
 * Names what is still in the uploads folder. Tests poll it, as clearing up may end after the
 * answer has arrived.
 */
const leftovers = (backend: TestBackend) => readdirSync(join(backend.dataDir, 'uploads'));

/** What a user would choose for the shop. */
const choicesFor = ({ release }: any, more: object = {}) => ({
  permissionsConfirmed: true,
  capabilityBindings: Object.fromEntries(
    release.definition.capabilities.map(({ key, kind }: any) => [
      key,
      { itemType: kind, itemId: 'agent-102-zhixing' },
    ]),
  ),
  dataRefBindings: Object.fromEntries(release.definition.dataRefs.map(({ key }: any) => [key, 'rules'])),
  ...more,
});

test('a business arrives in another workbench, works there, and comes back beside its original', async () => {
  const { id } = await makeShop('Sales / Q3 plan');
  const response = await exportShop(id, {
    version: '1.2.0',
    examples: [{ sourcePath: example, key: 'order', name: 'An order' }],
  });
  // The slash and the spaces around it become a single underscore, and the version follows the
  // name.
  expect(response.headers.get('content-disposition')).toBe(
    'attachment; filename="Sales_Q3_plan-1.2.0.vnxmap"',
  );
  const file = await response.blob();
  const archive = await fromBufferPromise(Buffer.from(await file.arrayBuffer()));
  const names = (await Array.fromAsync(archive.eachEntry())).map(({ fileName }) => fileName);
  // The order is checked as well: manifest, structure, then examples. Any further entry would fail
  // this.
  expect(names).toEqual(['manifest.json', 'shell.json', 'examples/order']);

  const { tmpDir, preview } = await upload(away, file);
  // The pending data reference bears the title from home, while the list of local ones below shows
  // the title from away. The user has to connect the two.
  expect(preview).toMatchObject({
    formatVersion: 1,
    packageBytes: file.size,
    permissions: { fs: [{ path: 'workspace', access: 'read-write' }], network: false, knowledge: false },
    examples: [{ key: 'order', name: 'An order', size: 8 }],
    clientRequirement: { compatible: true },
    pendingBindings: [{ kind: 'capability' }, { kind: 'data_ref', name: 'House rules' }],
    permissionConfirmationRequired: true,
  });
  expect(preview.localDataRefs).toContainEqual({ id: 'rules', name: 'Their rules', kind: 'kb' });
  expect(preview.localCapabilities).toContainEqual(
    expect.objectContaining({ id: 'agent-102-zhixing', kind: 'agent' }),
  );

  // A refusal keeps what was prepared.
  const choices = choicesFor(preview);
  expect(await confirm(away, tmpDir, { ...choices, permissionsConfirmed: false })).toMatchObject({
    status: 409,
    code: 'PERMISSION_CONFIRMATION_REQUIRED',
  });
  // Listening starts before the confirmation, or the event could pass unnoticed.
  const events = await away.events();
  const imported = await confirm(away, tmpDir, choices);
  // The counts follow makeShop: one pipeline with two nodes, one table with two fields, one agent
  // and one document.
  expect(imported).toMatchObject({
    status: 200,
    independent: true,
    imported: { pipelines: 1, nodes: 2, tables: 1, fields: 2, capabilities: 1, dataRefs: 1 },
    pendingExternalDependencies: [],
  });
  await events.next('map_updated');
  // A successful confirmation uses up the prepared folder, so the same choices are refused the
  // second time.
  expect(await confirm(away, tmpDir, choices)).toMatchObject({
    status: 400,
    error: '导入准备已失效，请重新选择包',
  });
  await expect.poll(() => leftovers(away)).toEqual([]);

  const call = mapCalls(away);
  const { businessId } = imported;
  const business = (await call('GET ')).businesses.find((entry: any) => entry.id === businessId);
  // Nodes have new ids here, so they are found by position: Sell first, then Pack.
  const [sell, pack] = business.pipelines[0].nodes;
  const { tables } = await call(`GET /tables?nodeId=${sell.id}`);
  expect(tables).toMatchObject([
    { name: 'Orders', row_count: 0, fields: [{ name: 'State' }, { required: true }] },
  ]);
  // The consumed table has to be the id just read from this backend, which shows that the key in
  // the package was replaced by the same id the table was stored under.
  expect((await call(`GET /nodes/${pack.id}/contract`)).contract.consumes).toEqual([
    { tableId: tables[0].id, state: 'done' },
  ]);
  // The agent there is woken by the table from now on.
  const hooks = (await away.json('/api/hooks')).hooks ?? (await away.json('/api/hooks'));
  // The origin holds the id of the imported node, so this is the trigger of the new business.
  expect(hooks).toContainEqual(
    expect.objectContaining({ agentId: 'agent-102-zhixing', origin: `auto:${sell.id}`, enabled: true }),
  );

  // Its example travels on, and goes with the business.
  const back = await exportShop(businessId, {}, away);
  const returned = await upload(home, await back.blob());
  expect(returned.preview.examples).toMatchObject([{ key: 'order', size: 8 }]);
  // The original is still at home under the same name, so the first attempt ends in a conflict.
  // That leaves the upload usable, and the next line confirms the same folder under another name,
  // stored without its outer spaces.
  const taken = await confirm(home, returned.tmpDir, choicesFor(returned.preview));
  expect(taken).toMatchObject({ status: 409, code: 'BUSINESS_NAME_CONFLICT' });
  const copy = await confirm(home, returned.tmpDir, choicesFor(returned.preview, { businessName: ' Copy ' }));
  expect(copy.status).toBe(200);
  const names_ = (await mapCalls(home)('GET ')).businesses.map((entry: any) => entry.name);
  expect(names_).toEqual(expect.arrayContaining(['Sales / Q3 plan', 'Copy']));
  const folder = join(away.dataDir, 'map-data', businessId);
  expect(readFileSync(join(folder, 'examples', 'order'), 'utf8')).toBe('An order');
  // Somebody has tidied up; the business can still leave.
  rmSync(join(folder, 'examples', 'order'));
  // An example that has vanished from the disk must not keep the business from being exported.
  expect((await exportShop(businessId, {}, away)).status).toBe(200);
  await call(`DELETE /businesses/${businessId}`);
  // The folder may go a little after the answer to DELETE, hence the poll.
  await expect.poll(() => existsSync(folder)).toBe(false);
});

// The options are functions because home and example get their values in beforeAll, after this
// table has been built. Every case has to end with status 400 and exactly the message given; where
// two rights are wrong, one message names both.
test.each<[string, () => object, string]>([
  ['a relative path', () => ({ examples: [{ path: 'a.txt' }] }), '示例资源必须是明确选择的本机文件'],
  [
    'a file that is not there',
    () => ({ examples: [{ path: '/gone.txt' }] }),
    "ENOENT: no such file or directory, stat '/gone.txt'",
  ],
  [
    'the keys of models',
    () => ({ examples: [{ path: join(home.dataDir, 'config', 'app.json') }] }),
    '示例资源必须是明确选择的本机文件',
  ],
  [
    'a key that is a path',
    () => ({ examples: [{ path: example, key: '../x' }] }),
    '示例资源逻辑键无效或重复',
  ],
  ['a file twice', () => ({ examples: [{ path: example }, { path: example }] }), '示例资源逻辑键无效或重复'],
  [
    'too many files',
    () => ({ examples: Array.from({ length: 51 }, () => ({ path: example })) }),
    '示例资源最多 50 项',
  ],
  [
    'rights of the author',
    () => ({ permissions: { fs: [{ path: '/home/me', access: 'read' }], agents: ['agent-1'] } }),
    'permissions.fs: 独立业务包只允许 workspace，不携带作者机器的绝对路径；permissions.agents: 请使用能力逻辑键，不携带作者 Agent ID',
  ],
])('no package takes along %s', async (_name, options, error) => {
  // Each case exports a business of its own, named after it.
  const { id } = await makeShop(`Shop with ${_name}`);
  const response = await exportShop(id, options());
  expect([response.status, await response.json()]).toMatchObject([400, { success: false, error }]);
});

describe('a package from elsewhere', () => {
  const node = (key: string, more: object = {}) => ({ key, name: key, ...more });
  const business = (...nodes: object[]) => ({
    key: 'shop',
    name: 'Shop',
    pipelines: [{ key: 'line', name: 'Line', nodes }],
  });
  const permissions = { network: true };

  /** A whole package around a definition. */
  function packageOf(definition: object, manifest: object = {}, files: Record<string, string> = {}) {
    // What a case gives replaces the defaults by top-level name. The release is made from the
    // result, so its hash fits and the case reaches the check it is about.
    const whole = { businesses: [business(node('a'))], permissions, ...definition };
    const release = createShellRelease({ shellId: 's', version: '1.0.0', definition: whole as any });
    const capabilities = (whole as any).capabilities ?? [];
    const dataRefs = (whole as any).dataRefs ?? [];
    // This has to equal what dependenciesFor works out from the same definition, capabilities
    // before data references. Otherwise the upload would end in MAP_MANIFEST_DIFFERS before the
    // intended check.
    const external = [
      ...capabilities.map(({ key, kind, name, nodeKey }: any) => ({
        kind: 'capability',
        key,
        capabilityKind: kind,
        name,
        nodeKey,
        required: true,
        packageType: kind === 'app' || kind === 'workflow' ? 'vnxapp' : null,
      })),
      ...dataRefs.map(({ key, kind, name }: any) => ({
        kind: 'data_ref',
        key,
        dataKind: kind,
        name,
        required: true,
      })),
    ];
    // The overrides are spread last, both in the manifest and among the files. A case can thus
    // contradict the release or replace shell.json altogether.
    return zip({
      'manifest.json': JSON.stringify({
        format: 'vantrel-business-twin',
        formatVersion: 1,
        releaseId: release.releaseId,
        dependencies: { bundled: { apps: [] }, external },
        permissions,
        includesProductionFacts: false,
        synchronization: 'none',
        ...manifest,
      }),
      'shell.json': canonicalStringify(release),
      ...files,
    });
  }

  // Each case breaks one thing in an otherwise whole package and names the code it expects. The
  // format is checked before the facts, and both before the structure, so a case has to leave the
  // earlier parts intact.
  test.each<[string, () => Promise<Buffer>, string, string]>([
    ['that is no archive', async () => Buffer.from('a letter'), 'ARCHIVE_UNREADABLE', ''],
    [
      'of another format',
      () => packageOf({}, { formatVersion: 2 }),
      'UNSUPPORTED_MAP_FORMAT',
      '不是受支持的 .vnxmap v1 独立业务包',
    ],
    [
      'with rows',
      () => packageOf({}, { rows: [] }),
      'MAP_PACKAGE_WITH_FACTS',
      '独立分享包不得携带生产事实或同步副本',
    ],
    [
      'with more than it may hold',
      () => packageOf({}, {}, { 'run.sh': 'rm' }),
      'MAP_UNKNOWN_CONTENT',
      '独立业务包包含未声明内容: run.sh',
    ],
    [
      'that asks for less than it gets',
      () => packageOf({}, { permissions: {} }),
      'MAP_MANIFEST_DIFFERS',
      '包权限清单与壳定义不一致',
    ],
    [
      'with a damaged example',
      () =>
        packageOf(
          {},
          { examples: [{ key: 'a', file: 'examples/a', size: 4, sha256: 'x' }] },
          { 'examples/a': 'text' },
        ),
      'INVALID_EXAMPLES',
      '示例资源大小或 SHA-256 不匹配',
    ],
    [
      'whose node has a number for a name',
      () => packageOf({ businesses: [business(node('a', { name: 7 }))] }),
      'INVALID_MAP_STRUCTURE',
      '壳定义缺少有效的业务结构',
    ],
    [
      'whose table has a field of an unknown type',
      () =>
        packageOf({
          tables: [
            { key: 't', businessKey: 'shop', name: 'T', fields: [{ key: 'f', name: 'F', type: 'sql' }] },
          ],
        }),
      'INVALID_MAP_STRUCTURE',
      '壳定义缺少有效的业务结构',
    ],
    [
      'that nests without end',
      () => {
        // 100,000 brackets each way make about 200,000 characters, far below the 8 MiB allowed for
        // shell.json. The size limit doesn't catch this one; the depth has to.
        const endless = `${'['.repeat(100_000)}${']'.repeat(100_000)}`;
        const shell = `{"shellId":"s","version":"1.0.0","releaseId":"r","definition":{"views":${endless}}}`;
        return packageOf({}, {}, { 'shell.json': shell });
      },
      'INVALID_MAP_STRUCTURE',
      '',
    ],
    [
      'that hangs something unknown on a node',
      () => packageOf({ capabilities: [{ key: 'c', kind: 'shell', name: 'C', nodeKey: 'a' }] }),
      'INVALID_MAP_STRUCTURE',
      '壳定义包含不支持的能力或知识引用类型',
    ],
  ])('%s is refused and leaves nothing', async (_name, make, code, error) => {
    const answer = await upload(away, await make());
    expect(answer).toMatchObject({ status: 400, success: false, code });
    expect(answer.error).toContain(error);
    // An upload that was refused must not leave its folder behind. Earlier tests may not leave
    // anything either, as the whole uploads folder has to be empty.
    await expect.poll(() => leftovers(away)).toEqual([]);
  });

  test('is refused when somebody has changed its structure', async () => {
    const changed = createShellRelease({
      shellId: 's',
      version: '1.0.0',
      definition: { businesses: [business(node('a'))], permissions } as any,
    });
    // The name changes after the release was made, so the releaseId still belongs to the old
    // definition. It is the same in the manifest, which leaves the hash as the only thing that
    // doesn't fit.
    changed.definition.businesses![0]!.name = 'Another';
    const file = await packageOf({}, {}, { 'shell.json': JSON.stringify(changed) });
    expect(await upload(away, file)).toMatchObject({ status: 400, code: 'SHELL_HASH_MISMATCH' });
  });

  // Two agents at one node, so that a case can bind only one of them or the same one twice.
  const agents = {
    capabilities: ['one', 'two'].map(key => ({ key, kind: 'agent', name: key, nodeKey: 'a' })),
  };
  // Ids are given out by position: a single id binds "one" and leaves "two" open, which is the
  // first case below.
  const bind = (...ids: string[]) => ({
    capabilityBindings: Object.fromEntries(
      ids.map((itemId, index) => [['one', 'two'][index], { itemType: 'agent', itemId }]),
    ),
  });

  // These packages pass the upload and fail only at the confirmation. What the user can still put
  // right, a choice left open or a client to upgrade, answers 409; a target that is missing or
  // chosen twice and a dangling reference answer 400.
  test.each<[string, object, object, number, string, string]>([
    [
      'nobody for its work',
      agents,
      bind('agent-101-gongzuo'),
      409,
      'CAPABILITY_BINDING_REQUIRED',
      '请为能力「two」选择本机 agent',
    ],
    [
      'somebody who has gone',
      agents,
      bind('agent-101-gongzuo', 'agent-999'),
      400,
      'BINDING_TARGET_MISSING',
      '能力「two」选择的本机目标不存在',
    ],
    [
      'one agent twice at a node',
      agents,
      bind('agent-101-gongzuo', 'agent-101-gongzuo'),
      400,
      'BINDING_TARGET_TWICE',
      '「one」和「two」选择了同一个本机目标',
    ],
    [
      'a newer client',
      { minimumClientVersion: '99.0.0' },
      {},
      409,
      'CLIENT_UPGRADE_REQUIRED',
      '请先升级客户端再导入此业务包',
    ],
    [
      'a table that is missing',
      { businesses: [business(node('a', { contract: { consumes: [{ tableKey: 'gone' }] } }))] },
      {},
      400,
      'DANGLING_MAP_REFERENCE',
      '壳定义包含悬空引用，已停止导入',
    ],
  ])('is not taken in with %s', async (_name, definition, choices, status, code, error) => {
    const { tmpDir } = await upload(away, await packageOf(definition));
    // Compared again after the refusal, to show that nothing was stored halfway. Even the table
    // reference found dangling at this point must not leave part of a business.
    const before = (await mapCalls(away)('GET ')).businesses;
    const answer = await confirm(away, tmpDir, { permissionsConfirmed: true, ...choices });
    expect(answer).toMatchObject({ status, success: false, code, error });
    expect((await mapCalls(away)('GET ')).businesses).toEqual(before);
    // Unlike a refused upload, a refused confirmation keeps the folder, so the user can choose
    // again without another upload.
    expect(existsSync(tmpDir)).toBe(true);
  });

  test('comes without the triggers for which nothing is chosen', async () => {
    const trigger = { key: 'wake', kind: 'hook', name: 'Every morning', nodeKey: 'a' };
    // One agent and one hook, of which only the agent is bound below. An agent left open is
    // refused; a hook left open is skipped.
    const { tmpDir } = await upload(
      away,
      await packageOf({ capabilities: [agents.capabilities[0], trigger] }),
    );
    const choices = { permissionsConfirmed: true, ...bind('agent-101-gongzuo') };
    const answer = await confirm(away, tmpDir, choices);
    // One of the two capabilities counts as imported, and the node has just the one mount.
    expect(answer).toMatchObject({ status: 200, imported: { capabilities: 1 } });
    const { businesses } = await mapCalls(away)('GET ');
    const { pipelines } = businesses.find(({ id }: any) => id === answer.businessId);
    expect(pipelines[0].nodes[0].mounts).toMatchObject([{ item_id: 'agent-101-gongzuo' }]);
  });

  test.each(['/etc', '../uploads', ''])('is never looked for in "%s"', async folder => {
    // The folder comes from the client, so the confirmation may not accept just any path, neither
    // an absolute one nor one that climbs out of its place.
    expect(await confirm(away, folder, { permissionsConfirmed: true })).toMatchObject({ status: 400 });
  });
});

test('what wakes an agent on duty is no part of a node, also where it once was added, and goes on', async () => {
  const { id, orders } = await makeShop('Bookings');
  // Asks again at each call, as it is used both before and after home has been restarted. The
  // trigger is recognised by the table it filters on.
  const own = async () =>
    (await home.json('/api/hooks')).hooks.find(({ config }: any) => config.filters?.tableId === orders.id);
  const { id: itemId, origin } = await own();
  // The origin is "auto:" followed by the id of the node it was made for.
  const nodeId = origin.replace('auto:', '');
  const mount = { nodeId, itemType: 'hook', itemId };
  expect(await mapCalls(home)('POST /mounts', mount)).toMatchObject({ success: false, code: 'OWN_TRIGGER' });

  // The backend is stopped before its database is opened here, so that the rows are written while
  // nothing else uses it.
  await home.stop();
  const database = new Database(join(home.dataDir, 'db', 'morlith.db'));
  const insert =
    "INSERT INTO map_mounts (id, node_id, item_type, item_id, alias) VALUES (?, ?, 'hook', ?, ?)";
  // The API refuses such a mount, so it is written directly, as a database may still hold it. The
  // first points at the living trigger; the second at a hook that no longer exists, recognisable
  // only by its alias.
  database.prepare(insert).run('old', nodeId, itemId, null);
  database.prepare(insert).run('older', nodeId, 'gone', '表《Bookings》的「State」变成「open」时处理');
  database.close();
  // Started on the same data folder, home meets the planted rows as it would in daily use.
  // Assigning the variable also lets afterAll stop this backend rather than the old one.
  home = await startBackend({ dataDir: home.dataDir });
  const { preview } = await upload(away, await (await exportShop(id)).blob());
  // The array has to match in length too, so neither planted hook may appear among what the user
  // must bind.
  expect(preview.pendingBindings).toMatchObject([{ capabilityKind: 'agent' }, { kind: 'data_ref' }]);
  // Leaving the mounts out must not cost the agent its trigger: it has the same id as before and
  // is still enabled.
  expect(await own()).toMatchObject({ id: itemId, enabled: true });
});
