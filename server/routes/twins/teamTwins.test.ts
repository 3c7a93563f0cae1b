import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { type CompanyServer, MEMBER } from '../../../testing/companyServer.ts';
import { type CompanyTwins, DISTURBANCES, join } from '../../../testing/companyTwins.ts';
import { openTeam, openTeamWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import type { AcceptedFact, TwinFact } from '../../shared/records/twins.ts';
import { createProjection, projectFact } from '../../shared/twinProtocol/index.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let ada: TeamWorkbench;
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  ({ company, shared, ada, ben } = await openTeam(twinId));
}, 60_000);
afterAll(async () => {
  await Promise.all([ada, ben].map(one => one?.[Symbol.asyncDispose]()));
  await company[Symbol.asyncDispose]();
});

test('a workbench without a company has no shared businesses', async () => {
  await using backend = await startBackend();
  const answer = { success: true, configured: false, identity: null, twins: [] };
  expect(await backend.json('/api/team-twins')).toEqual(answer);
});

test('what one member writes is on the device of the other', async () => {
  const events = await ben.backend.events();
  const added = await ada.addOffer({ title: 'Chairs', state: 'draft', amount: '12' });
  expect(added).toEqual({
    success: true,
    id: expect.stringContaining('twin-1:row:offers:'),
    factId: expect.any(String),
    syncStatus: 'synced',
  });
  expect(await events.next('twin_table_changed')).toMatchObject({
    action: 'row_created',
    rowId: added.id,
    seq: 2,
  });
  expect(await ben.offers()).toEqual({
    Chairs: {
      id: added.id,
      title: 'Chairs',
      state: 'draft',
      amount: 12,
      syncStatus: 'synced',
      syncError: null,
    },
  });
  const changed = await ben.changeOffer(added.id, { state: 'ready', amount: null });
  expect(changed).toMatchObject({
    syncStatus: 'synced',
    warnings: ['「state」从「draft」直接到「ready」，跳过了主路径状态'],
  });
  await ada.sync();
  expect((await ada.offers()).Chairs).toMatchObject({ state: 'ready' });
  expect((await ada.offers()).Chairs).not.toHaveProperty('amount');
});

const disturb = (kind: keyof typeof DISTURBANCES) =>
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES[kind]);

test.each(['down', 'hotel', 'proxy'] as const)('nothing is lost while the network is %s', async kind => {
  const { id } = await ada.addOffer({ title: `Before ${kind}` });
  disturb(kind);
  const refreshed = await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  expect(refreshed.status).toBe(kind === 'proxy' ? 403 : 502);
  const change = await ada.changeOffer(id, { state: 'checked' });
  expect(change).toMatchObject({ success: true, syncStatus: 'pending', error: expect.any(String) });
  const added = await ada.addOffer({ title: `While ${kind}` });
  expect(added).toMatchObject({ success: true, syncStatus: 'pending' });
  expect((await ada.offers())[`While ${kind}`]).toMatchObject({ syncStatus: 'pending' });
  expect(await ada.status()).toMatchObject({ accessState: 'active', syncStatus: 'offline', pending: 2 });

  shared.disturbed.clear();
  await ada.sync();
  await ben.sync();
  expect(await ben.offers()).toHaveProperty(`While ${kind}`);
  expect((await ben.offers())[`Before ${kind}`]).toMatchObject({ state: 'checked' });
});

test('a change that the company refuses holds back the others until somebody decides', async () => {
  const { id } = await ada.addOffer({ title: 'Tables', state: 'draft' });
  await ben.sync();
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await ada.changeOffer(id, { state: 'checked' });
  await ada.addOffer({ title: 'Lamps' });
  await ben.changeOffer(id, { state: 'ready' });

  const events = await ada.backend.events();
  shared.disturbed.clear();
  expect(await events.next('agent_message')).toMatchObject({
    content: expect.stringContaining('“Our offers”'),
  });
  const refused = { syncStatus: 'conflict', syncError: 'BASE_VERSION_CONFLICT', state: 'checked' };
  expect(await ada.offers()).toMatchObject({ Tables: refused, Lamps: { syncStatus: 'pending' } });
  expect(await ada.status()).toMatchObject({ syncStatus: 'conflict', conflicts: 1, pending: 1 });

  const { items } = await ada.twin('GET /outbox');
  expect(items.map((item: any) => [item.fact.type, item.status])).toEqual([
    ['row.values_updated', 'conflict'],
    ['row.created', 'pending'],
  ]);
  const waiting = await ada.twin(`DELETE /outbox/${items[1].factId}`);
  expect(waiting).toMatchObject({ success: false, error: '冲突项不存在或已处理' });
  await ada.twin(`DELETE /outbox/${items[0].factId}`);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  expect(await ada.offers()).toMatchObject({ Tables: { state: 'ready' }, Lamps: { syncStatus: 'synced' } });
});

test('a business that is closed to a member can still be read, and comes back', async () => {
  await ada.addOffer({ title: 'Beds' });
  shared.hidden.add(twinId);
  await ada.sync();
  expect(await ada.status()).toMatchObject({ accessState: 'revoked', syncStatus: 'revoked' });
  expect((await ada.map('GET ')).businesses).toEqual([]);
  const { Beds } = await ada.offers();
  expect(await ada.changeOffer(Beds!.id as string, { state: 'draft' })).toMatchObject({
    success: false,
    code: 'TWIN_ACCESS_REVOKED',
  });
  shared.hidden.clear();
  await ada.backend.json('/api/team-twins/sync', { body: { twinId } });
  // He may have asked in between, too.
  await ben.sync();
  expect(await ada.status()).toMatchObject({ syncStatus: 'synced' });
  expect(await ada.changeOffer(Beds!.id as string, { state: 'draft' })).toMatchObject({
    syncStatus: 'synced',
  });
});

test('a workbench that was killed sends what it had not sent', async () => {
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await ada.addOffer({ title: 'Sofas' });
  await ada.backend.stop('SIGKILL');
  shared.disturbed.clear();
  ada = await openTeamWorkbench(company, MEMBER, twinId, { dataDir: ada.backend.dataDir });
  await waitUntil(async () => (await ben.offers()).Sofas, 10_000);
  await ada.sync();
  expect(await ada.offers()).toEqual(await ben.offers());
});

test('a company that has gone back to an earlier state is followed', async () => {
  await ada.addOffer({ title: 'Lost' });
  const twin = shared.twins.get(twinId)!;
  // As if a backup had been restored: the newest fact is gone, and others have taken its number.
  const [lost, ...before] = twin.facts.toReversed();
  Object.assign(twin, {
    facts: before.reverse(),
    projection: before.reduce(projectFact, createProjection()),
  });
  const told = { ...envelope(lost!), factId: 'new-1', entityKey: 'offers:new' };
  shared.accept(twinId, { ...told, payload: { values: { title: 'New' } } } as TwinFact);
  const change = { type: 'row.values_updated', baseVersion: 1, payload: { values: { title: 'Newer' } } };
  shared.accept(twinId, { ...told, factId: 'new-2', ...change } as TwinFact);

  await waitUntil(async () => (await ada.offers()).Newer, 10_000);
  expect(await ada.offers()).not.toHaveProperty('Lost');
});

test('what one member has not sent is not sent by the next one on the same computer', async () => {
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await ada.addOffer({ title: 'Unsent' });
  const eve = { ...MEMBER, member_id: 'member-3', device_token: 'token-of-eve' };
  await join(ada.backend, company, eve);
  await waitUntil(async () => (await ada.status()).accessState === 'active', 10_000);
  expect((await ada.twin('GET /outbox')).items).toMatchObject([
    { status: 'conflict', error: 'MEMBER_CHANGED' },
  ]);
  expect(
    shared.twins.get(twinId)!.facts.some(({ payload }) => JSON.stringify(payload).includes('Unsent')),
  ).toBe(false);
  shared.disturbed.clear();
});

function envelope({ companyId: _c, seq: _s, receivedAt: _r, contentHash: _h, ...fact }: AcceptedFact) {
  return fact;
}
