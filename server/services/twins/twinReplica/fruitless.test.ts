/*
 * Follows a request for work that another device claims and never finishes. The claim is put
 * straight into the company's history, and the clock is then moved past its lease. One notice has
 * to reach the user, however often the check runs.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { startCompanyServer } from '../../../../testing/companyServer.ts';
import { joinBusiness } from '../../../../testing/sharedBusiness.ts';
import { queryAll } from '../../../models/db.ts';
import { enqueue, requireTwin, stopAll, syncAnew, tellLeft } from './index.ts';

afterEach(() => {
  stopAll();
  vi.useRealTimers();
});

test('whoever has asked for work hears once that a device has taken it and never came back', async () => {
  await using company = await startCompanyServer();
  const shared = await joinBusiness(company);
  const entityKey = 'offers:a';
  await enqueue('twin-1', { type: 'row.created', entityKey, payload: { values: { title: 'Tents' } } });
  const payload = { actionKey: 'check', idempotent: false };
  const { factId: requestId } = await enqueue('twin-1', { type: 'execution.requested', entityKey, payload });
  // The request as the company has stored it serves as the pattern for the claim, without the
  // fields that are added on acceptance.
  const {
    companyId: _c,
    seq: _s,
    receivedAt: _r,
    contentHash: _h,
    ...asked
  } = shared.twins.get('twin-1')!.facts.at(-1)!;
  const actor = { memberId: 'ben', instanceId: 'gone', kind: 'agent' } as const;
  const leaseUntil = new Date(Date.now() + 60_000).toISOString();
  const claim = { type: 'execution.claimed', factId: 'claim', payload: { requestId, leaseUntil } } as const;
  // The order of the spreads counts: type, id and payload of the claim replace those of the
  // request, while the row stays the same.
  shared.accept('twin-1', { ...asked, ...claim, actor, baseVersion: 1 });
  await syncAnew('twin-1');

  const notices = () => {
    tellLeft(requireTwin('twin-1'));
    return queryAll<{ content: string }>('SELECT content FROM message_log').map(({ content }) => content);
  };
  // The lease still has about a minute to run, so the work may yet be done.
  expect(notices()).toEqual([]);
  // Twenty minutes on, the lease of one minute has long run out.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20 * 60_000 });
  expect(notices()).toEqual([expect.stringContaining('Tents')]);
  // Each call checks again before it reads the log, so a repeated notice would show up here as a
  // second entry.
  expect(notices()).toHaveLength(1);
});
