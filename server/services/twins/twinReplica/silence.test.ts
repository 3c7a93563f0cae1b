/*
 * Drives one joined device against a local company server and checks which request it makes first
 * after a short and after a long silence.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MEMBER, startCompanyServer } from '../../../../testing/companyServer.ts';
import { joinBusiness } from '../../../../testing/sharedBusiness.ts';
import { enqueue, stopAll, syncAnew } from './index.ts';

afterEach(() => {
  stopAll();
  vi.useRealTimers();
});

test('after a sleep, a device asks whether the company was restored before it sends anything', async () => {
  await using company = await startCompanyServer();
  const shared = await joinBusiness(company);
  stopAll();
  const add = (title: string) =>
    enqueue('twin-1', { type: 'row.created', entityKey: `offers:${title}`, payload: { values: { title } } });
  await add('a');
  await syncAnew('twin-1');

  const asked: (string | undefined)[] = [];
  shared.disturbed.set(MEMBER.member_id, (req, res, body) => {
    asked.push(req.method);
    shared.answer(req, res, body);
  });
  // Only Date is faked, so real timers and the network go on while the clock jumps.
  vi.useFakeTimers({ toFake: ['Date'] });
  // Ten seconds stay below SILENCE_MS, so the fact is posted at once; two minutes exceed its 60
  // seconds, so a GET has to come first.
  for (const [title, sleepMs, first] of [
    ['b', 10_000, 'POST'],
    ['c', 2 * 60_000, 'GET'],
  ] as const) {
    vi.setSystemTime(Date.now() + sleepMs);
    asked.length = 0;
    await add(title);
    await syncAnew('twin-1');
    expect([asked[0], asked.includes('POST')]).toEqual([first, true]);
  }
});
