import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { type CompanyServer, MEMBER, startCompanyServer } from '../../../testing/companyServer.ts';
import { BEN, type CompanyTwins, OFFERS, shareTwins } from '../../../testing/companyTwins.ts';
import { openWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let ada: TeamWorkbench;
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  company = await startCompanyServer();
  shared = shareTwins(company);
  shared.publish(OFFERS, 'Our offers', twinId);
  [ada, ben] = await Promise.all([
    openWorkbench(company, MEMBER, twinId),
    openWorkbench(company, BEN, twinId),
  ]);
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
  await waitUntil(async () => (await ada.offers()).Chairs?.state === 'ready');
  expect((await ada.offers()).Chairs).not.toHaveProperty('amount');
});
