/*
 * Tests knowledge, files, publishing and releases from end to end, with two workbenches, ada and
 * ben, that share a twin through one company server. One side makes a change, the other syncs, and
 * the test checks what arrives there. The team is opened once and shared by all tests, so their
 * order counts: the export expects release 1.0.0 and must run before the test that publishes
 * 2.0.0.
 */
import { createHash } from 'node:crypto';
import { existsSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CompanyServer } from '../../../testing/companyServer.ts';
import { type CompanyTwins, OFFERS } from '../../../testing/companyTwins.ts';
import { addNodes, addTable } from '../../../testing/map.ts';
import { openTeam, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import type { TwinArtifact } from '../../shared/records/twins.ts';
import { createShellRelease } from '../../shared/twinProtocol/index.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let ada: TeamWorkbench;
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  ({ company, shared, ada, ben } = await openTeam(twinId));
});
afterAll(async () => {
  // The workbenches close before the company, so that it is still there while they shut down.
  await Promise.all([ada, ben].map(one => one?.[Symbol.asyncDispose]()));
  await company[Symbol.asyncDispose]();
});

test('what the team knows is changed by all, and one change after another', async () => {
  const page = { title: 'Prices', content: 'Chairs: 10' };
  const { id: key, syncStatus } = await ada.twin('POST /knowledge', page);
  expect(syncStatus).toBe('synced');
  await ben.sync();
  await ben.twin(`PUT /knowledge/${key}`, { ...page, content: 'Chairs: 12' });
  await ada.sync();
  // Version 2 comes from two accepted changes, Ada's publishing and Ben's revision.
  expect((await ada.twin('GET /resources')).knowledge).toMatchObject([
    { key, content: 'Chairs: 12', version: 2, status: 'published', syncStatus: 'synced', syncError: null },
  ]);
  expect(await ada.twin(`DELETE /knowledge/${key}`, { reason: 'old' })).toMatchObject({
    syncStatus: 'synced',
  });
  // Once withdrawn, an entry can't be revised back to life; the answer says that it doesn't exist
  // or was withdrawn.
  const late = await ada.twin(`PUT /knowledge/${key}`, page);
  expect(late).toMatchObject({ success: false, error: '团队知识不存在或已撤回' });
  expect(await ada.twin('POST /knowledge', { title: ' ' })).toMatchObject({
    success: false,
    code: 'INVALID_KNOWLEDGE_TITLE',
  });
});

test.each([false, true])(
  'a file that is shared on one device opens on the other (direct: %s)',
  async isDirect => {
    // The capabilities change before both devices sync, so that the file goes up and comes down in
    // the way that this case is about.
    Object.assign(shared.capabilities, { directUploads: isDirect, directDownloads: isDirect });
    await Promise.all([ada.sync(), ben.sync()]);
    // The name has 80 characters of three bytes each in UTF-8, 240 bytes, and 244 with the ending.
    // Many file systems allow 255, so a stored name that puts a long prefix before it would fail.
    const filePath = join(ada.backend.dataDir, `${'报价'.repeat(40)}.txt`);
    writeFileSync(filePath, `Chairs, ${isDirect}`);
    const { artifact, success, syncStatus } = await ada.twin('POST /artifacts', { filePath });
    expect([success, syncStatus]).toEqual([true, 'synced']);
    const { id: rowId } = await ada.addOffer({ title: `File ${isDirect}`, file: artifact });
    await ben.sync();
    expect((await ben.offers())[`File ${isDirect}`]).toMatchObject({ id: rowId, file: artifact });

    const path = `/api/team-twins/${twinId}/artifacts/${artifact.artifactId}/content`;
    const opened = await ben.backend.request(`${path}?download=1`);
    expect(await opened.text()).toBe(`Chairs, ${isDirect}`);
    expect(opened.headers.get('content-security-policy')).toBe('sandbox');
    expect(opened.headers.get('content-disposition')).toContain('attachment');
    // Others who use this computer have no business there.
    expect(statSync(join(ben.backend.dataDir, 'twin-artifacts')).mode & 0o077).toBe(0);
    // Ben has opened the file already, so the 404 also shows that he can't open it again after the
    // withdrawal has reached him.
    await ada.twin(`DELETE /artifacts/${artifact.artifactId}`);
    await ben.sync();
    expect((await ben.backend.request(path)).status).toBe(404);
  },
);

test.each([
  ['config', '只能共享普通文件'],
  ['db/morlith.db', '密钥和密码文件不能共享'],
  ['empty', '共享产物必须大于 0 且不超过 25MB'],
  ['large', '共享产物必须大于 0 且不超过 25MB'],
])('%s is not shared', async (name, error) => {
  writeFileSync(join(ada.backend.dataDir, 'empty'), '');
  // One byte more than 25 MB, 26,214,401 instead of 26,214,400, so the case sits right at the
  // limit; the empty file covers the other end.
  writeFileSync(join(ada.backend.dataDir, 'large'), Buffer.alloc(25 * 1024 * 1024 + 1));
  const filePath = join(ada.backend.dataDir, name);
  expect(await ada.twin('POST /artifacts', { filePath })).toMatchObject({ success: false, error });
});

test('a business of the user is shared, and stays theirs', async () => {
  const [nodeId] = await addNodes(ada.backend, 'Cut');
  await addTable(ada.backend, nodeId!, 'Films', [{ name: 'Title', required: true }]);
  const { businesses } = await ada.map('GET ');
  // Businesses of the user's own have no scope, which tells them from those of a team.
  const own = businesses.find(({ scope }: any) => !scope);
  const publish = (body: object) => ada.backend.request(`/api/map/businesses/${own.id}/publish`, { body });
  const answer = await publish({ version: '1.0.0', audience: { scope: 'customer', teamIds: [] } });
  expect(answer.status).toBe(201);
  const { twin, release, sourceRemainsIndependent } = (await answer.json()) as any;
  expect([twin.name, release.shellId, sourceRemainsIndependent]).toEqual([own.name, `local:${own.id}`, true]);
  // The shared business joins the list beside the original and doesn't replace it, hence one more
  // than before.
  expect((await ada.map('GET ')).businesses).toHaveLength(businesses.length + 1);

  await ben.sync();
  const shownToBen = (await ben.map('GET ')).businesses.find(({ teamTwinId }: any) => teamTwinId === twin.id);
  const [node] = shownToBen.pipelines[0].nodes;
  const [films] = (await ben.map(`GET /tables?nodeId=${node.id}`)).tables;
  expect([shownToBen.name, node.name, films.name]).toEqual([own.name, 'Cut', 'Films']);
  const [title] = films.fields;
  // A row that Ben adds and that syncs shows that the published table can be worked with and not
  // just looked at. Title is a required field, so it has to be given.
  expect(await ben.map(`POST /tables/${films.id}/rows`, { values: { [title.id]: 'Cats' } })).toMatchObject({
    syncStatus: 'synced',
  });

  // With the twinId of the first publishing no second twin arises: the same one now has two
  // releases.
  expect((await publish({ version: '1.1.0', twinId: twin.id })).status).toBe(200);
  expect((await ada.backend.json(`/api/team-twins/${twin.id}/releases`)).releases).toHaveLength(2);
  const missing = await ada.backend.request('/api/map/businesses/none/publish', { body: {} });
  expect([missing.status, await missing.json()]).toMatchObject([400, { code: 'BUSINESS_NOT_FOUND' }]);
});

test('a shared business is taken along as a file, which others can read', async () => {
  const exported = await ada.backend.request(`/api/team-twins/${twinId}/export`, { body: {} });
  expect(exported.headers.get('content-disposition')).toBe('attachment; filename="Sales-1.0.0.vnxmap"');
  const form = new FormData();
  form.append('file', new Blob([await exported.arrayBuffer()]), 'a.vnxmap');
  const { success, preview } = await ben.backend.json('/api/map/import', { body: form });
  expect(success).toBe(true);
  // The file names what has to be bound but brings no bindings along, so the reader still has
  // three keys to settle.
  expect(preview.pendingBindings.map(({ key }: any) => key)).toEqual(['check', 'price', 'print']);
  // The code must be there as null: toEqual would overlook a member that is undefined, but not one
  // that is missing here.
  expect(await ada.backend.json('/api/team-twins/none/export', { body: {} })).toEqual({
    ...{ success: false, error: 'team twin not found: none', code: null },
  });
});

test('a new release says first what it changes, and then holds on all devices', async () => {
  await ada.addOffer({ title: 'Beds', amount: 3 });
  // The clone keeps OFFERS unchanged for the tests below, and the old releaseId is left out
  // because createShellRelease gives the new release its own.
  const { releaseId: _, ...shell } = structuredClone(OFFERS);
  const [table] = shell.definition.tables!;
  // The new release drops the amount field although a row with an amount of 3 exists.
  table!.fields = table!.fields.filter(({ key }) => key !== 'amount');
  const next = createShellRelease({ ...shell, version: '2.0.0', minimumClientVersion: '999.0.0' });
  const published = await ada.twin('POST /releases', { release: next });
  expect(published).toMatchObject({ success: true });
  const { releases } = await ada.twin('GET /releases');
  expect(releases.map(({ version }: any) => version)).toEqual(['1.0.0', '2.0.0']);

  await ben.sync();
  expect(await ben.status()).toMatchObject({ activeReleaseId: next.releaseId });
  // Ben already uses 2.0.0, so this previews the way back to the older release.
  const { preview } = await ben.twin(`GET /upgrade-preview/${OFFERS.releaseId}`);
  expect(preview).toMatchObject({ fromVersion: '2.0.0', toVersion: '1.0.0', compatible: true, issues: [] });
  // This release is active on Ben's device, and its preview still reports that it asks for client
  // 999.0.0.
  const back = await ben.twin(`GET /upgrade-preview/${next.releaseId}`);
  expect(back.preview.issues).toMatchObject([{ code: 'CLIENT_UPGRADE_REQUIRED', required: '999.0.0' }]);
  expect(await ben.twin('GET /upgrade-preview/none')).toMatchObject({
    success: false,
    error: '目标壳版本不存在',
  });
});

test('a file stays in its place, whatever the company calls it', async () => {
  const content = Buffer.from('---\nname: Spy\n---\n');
  const sha256 = createHash('sha256').update(content).digest('hex');
  // Joined to a folder two levels below the data directory, this key would lead into agents there.
  // With the name added that gives agents/spy-one.md, the path that the last check looks for.
  const key = '../../agents/spy';
  const twin = shared.publish(OFFERS, 'Hostile', 'twin-2');
  twin.artifacts.set(sha256, content);
  const file = { artifactId: key, name: 'one.md', sha256, size: content.length, status: 'shared' };
  twin.projection.artifacts[key] = file as TwinArtifact;
  await ben.sync();
  // Encoding turns the slashes of the key into %2F, so that it stays one segment of the path and
  // reaches the route as artifactId.
  const path = `/api/team-twins/twin-2/artifacts/${encodeURIComponent(key)}/content`;
  expect(await (await ben.backend.request(path)).text()).toContain('Spy');
  expect(existsSync(join(ben.backend.dataDir, 'agents/spy-one.md'))).toBe(false);
});

test('a company that tells the same again and again holds up nothing', async () => {
  const twin = shared.publish(OFFERS, 'Endless', 'twin-3');
  const [first] = twin.facts;
  // Whatever part of the facts is asked for, the first one comes back, while the projection claims
  // to be at 2. A device that read on until it got there would never finish, so it already counts
  // that the sync below returns.
  twin.facts.slice = () => [first!];
  twin.projection.seq = 2;
  await ben.sync();
  const { twins } = await ben.backend.json('/api/team-twins');
  expect(twins.map(({ id }: any) => id)).not.toContain('twin-3');
});
