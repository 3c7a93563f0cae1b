/*
 * Plays a company server that answers reads but fails at sent facts, first at all of them and then
 * at one. It checks that a change stays pending while nothing else gets through either, and goes
 * to the user only after an hour in which the server takes others.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MEMBER, startCompanyServer } from '../../../../testing/companyServer.ts';
import { joinBusiness } from '../../../../testing/sharedBusiness.ts';
import { enqueue, outbox, stopAll, syncAnew } from './index.ts';

afterEach(() => {
  stopAll();
  vi.useRealTimers();
});

test('only a change at which the server fails for an hour, while it takes others, is given to the user', async () => {
  await using company = await startCompanyServer();
  const shared = await joinBusiness(company);
  stopAll();
  let fails = (_body: string) => true;
  shared.disturbed.set(MEMBER.member_id, (req, res, body) => {
    if (req.method === 'POST' && fails(String(body))) res.writeHead(500).end('{"code":"BROKEN"}');
    else shared.answer(req, res, body);
  });
  const add = (title: string) =>
    enqueue('twin-1', { type: 'row.created', entityKey: `offers:${title}`, payload: { values: { title } } });
  const exchange = () => syncAnew('twin-1').catch(() => {});
  // A refused change shows its code here, one that still waits its status.
  const states = () => outbox('twin-1').map(({ status, error }) => error ?? status);

  // Only the date is faked, so requests and timers run as usual while hours are skipped.
  vi.useFakeTimers({ toFake: ['Date'] });
  expect(await add('a')).toMatchObject({ syncStatus: 'pending' });
  await add('b');
  // It can only be read for some hours.
  for (let hour = 0; hour < 3; hour++) {
    vi.setSystemTime(Date.now() + 61 * 60_000);
    await exchange();
  }
  expect(states()).toEqual(['pending', 'pending']);

  // The hour starts anew here: when the other change failed too, the time noted for `a` was
  // dropped. So the next exchange just notes the time, and the one 61 minutes later tries `b`,
  // which is taken, and gives up `a`.
  fails = body => body.includes('offers:a');
  await exchange();
  expect(states()).toEqual(['pending', 'pending']);
  vi.setSystemTime(Date.now() + 61 * 60_000);
  await exchange();
  expect(states()).toEqual(['BROKEN']);
});
