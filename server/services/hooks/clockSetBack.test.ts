/*
 * Checks that settleFutureTimes repairs times that lie ahead of the clock. The single test stores
 * messages, a trigger's last fire and a spent wake three days in the future, settles them once,
 * and then looks at the order of messages, their start times, the wake count and whether the
 * trigger comes due.
 */
import { beforeAll, expect, test } from 'vitest';
import { initDb, queryRun } from '../../models/db.ts';
import { hasFutureTimes, settleFutureTimes } from '../../models/futureTimes.ts';
import { addSpentWake, countWakes, getHook } from '../../models/hooks.ts';
import { addMessage, listAgentMessages } from '../../models/messageLog.ts';
import { registerTrigger } from './index.ts';
import { checkTime } from './schedule.ts';

beforeAll(() => initDb());

const THREE_DAYS_MS = 3 * 24 * 60 * 60_000;
const ahead = (ms = 0) => new Date(Date.now() + THREE_DAYS_MS + ms).toISOString();

test('after a clock was set back, what comes next comes last, and triggers go on', () => {
  const say = (content: string, timestamp?: string) =>
    addMessage({
      type: 'chat',
      from: 'dashboard',
      to: 'a1',
      content,
      timestamp,
      details: { startedAt: timestamp },
    });
  say('one');
  expect(hasFutureTimes()).toBe(false);
  say('two', ahead());
  // At least a millisecond after 'two', so that the pair has an order which settling must keep.
  say('three', ahead(1));
  const config = { kind: 'interval', minutes: 1 } as const;
  const { id } = registerTrigger('a1', { description: 'Look', type: 'time', config, instruction: 'Look' });
  queryRun('UPDATE hooks SET last_fired_at = ?', [ahead()]);
  addSpentWake('a1', 'reminders', ahead());
  expect(hasFutureTimes()).toBe(true);
  settleFutureTimes();
  expect(hasFutureTimes()).toBe(false);

  // Otherwise the agent would get no reminder for three days.
  expect(countWakes('a1', 'reminders', ahead(-THREE_DAYS_MS))).toBe(0);

  say('four');
  const rows = listAgentMessages('a1', 10).toReversed();
  expect(rows.map(({ content }) => content)).toEqual(['one', 'two', 'three', 'four']);
  // JSON leaves out an undefined startedAt, so this is about 'two' and 'three'.
  const begun = rows.map(({ details_json: json }) => JSON.parse(json ?? '{}').startedAt).filter(Boolean);
  expect(begun).toEqual(begun.toSorted());
  expect(Date.parse(begun.at(-1))).toBeLessThanOrEqual(Date.now());
  // The interval is one minute, so a last fire moved back to now or earlier makes the trigger due
  // 60 seconds from now.
  expect(checkTime(getHook(id)!, new Date(Date.now() + 60_000))).toEqual({ state: 'due' });
});
