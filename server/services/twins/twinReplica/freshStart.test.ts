/*
 * Lets the company lose its last fact, as after a restored backup, and put another in its place,
 * then breaks off the device's fresh start while it stores the result. The old copy has to stay
 * whole, and the next exchange has to take the new state.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MEMBER, startCompanyServer } from '../../../../testing/companyServer.ts';
import { OFFERS, shareTwins } from '../../../../testing/companyTwins.ts';
import { initDb, queryRun } from '../../../models/db.ts';
import { createProjection, projectFact } from '../../../shared/twinProtocol/index.ts';
import { joinCompany } from '../../company/member.ts';
import { enqueue, refreshTwins, requireTwin, stopAll, syncAnew } from './index.ts';

afterEach(() => {
  stopAll();
  vi.useRealTimers();
});

test('a fresh start that was broken off begins again', async () => {
  await using company = await startCompanyServer();
  const shared = shareTwins(company);
  const twin = shared.publish(OFFERS, 'Offers', 'twin-1');
  initDb();
  joinCompany({ ...MEMBER, server_url: company.url });
  await refreshTwins();
  stopAll();
  const payload = { values: { title: 'Tents' } };
  await enqueue('twin-1', { type: 'row.created', entityKey: 'offers:lost', payload });

  // After a restored backup, another fact has the number of the last one.
  const [lost] = twin.facts.splice(-1);
  // The projection is built again from the facts that are left, as the snapshot would otherwise
  // still contain the lost row.
  twin.projection = twin.facts.reduce(projectFact, createProjection());
  // What the company adds on acceptance is taken off, so that the rest can be handed in as a new
  // fact.
  const { seq: _s, companyId: _c, receivedAt: _r, contentHash: _h, ...fact } = lost!;
  shared.accept('twin-1', { ...fact, factId: 'new', entityKey: 'offers:new' });

  vi.useFakeTimers({ toFake: ['Date'] });
  const exchangeLater = async () => {
    vi.setSystemTime(Date.now() + 11 * 60_000);
    await syncAnew('twin-1').catch(() => {});
  };
  const rows = () => [...requireTwin('twin-1').records.all('entities').keys()];
  // As when the program is killed before the copy is stored.
  queryRun(`CREATE TRIGGER killed BEFORE UPDATE ON twin_replicas BEGIN SELECT RAISE(ABORT, 'killed'); END`);
  // The abort undoes the whole transaction, and the copy in memory is replaced only after it. Both
  // therefore still show the lost row, and the difference from the company is there to be found
  // again.
  await exchangeLater();
  expect(rows()).toEqual(['offers:lost']);
  queryRun('DROP TRIGGER killed');
  await exchangeLater();
  expect(rows()).toEqual(['offers:new']);
});
