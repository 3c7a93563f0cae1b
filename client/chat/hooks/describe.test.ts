// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Hook } from '../../../server/shared/records/hooks.ts';
import { loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import { titleOfTrigger } from '../../shared/names/triggers.ts';
import { describeSchedule, describeStatus, formatMoment } from './describe.ts';

// The expected texts are English, so the translations are loaded and the locale is set before any
// test asks for a description.
await loadLaterTexts();
setClientLocale('en-US');
/**
 * Days from now, negative ones in the past, so that the cases below hold on whatever day they run.
 */
const at = (days: number) => new Date(Date.now() + days * 24 * 60 * 60 * 1000).toISOString();
/**
 * The given fields come last and win: `type: 'event'` replaces the default.
 */
const hook = (fields: object) => ({ type: 'time', enabled: true, ...fields }) as Hook;

// In the weekly case 0 and 7 both mean Sunday: [3, 0, 1, 7] becomes 3, 7, 1, 7, then 1, 3, 7
// without the duplicate. A filter whose field ends in "id" shows only its value, others show as
// field=value.
test.each([
  [
    { config: { kind: 'weekly', days: [3, 0, 1, 7], times: ['08:30', '17:00'] } },
    'Every Mon, Wed, Sun at 08:30 17:00',
  ],
  [{ config: { kind: 'interval', minutes: 30 } }, 'Every 30 min'],
  [{ config: { kind: 'once', at: '2026-06-10T15:00' } }, 'Once · 6/10, 15:00'],
  [
    { type: 'event', config: { event: 'job_created', filters: { id: 'x', n: 1 } } },
    'When this happens: A new job (x, n=1)',
  ],
  [{ type: 'event', config: null }, 'When this happens: ?'],
])('%j fires "%s"', (fields, text) => {
  expect(describeSchedule(hook(fields))).toBe(text);
});

test('what a trigger waits for is called by its name', () => {
  const config = { event: 'job_updated', filters: { jobId: 'j1', status: 'done' } };
  const names: Record<string, string> = { j1: 'Report' };
  expect(describeSchedule(hook({ type: 'event', config }), id => names[id] ?? id)).toBe(
    'When this happens: A job has changed (Report, status=done)',
  );
});

test('what the business map has agents watch is told in the language of the user', () => {
  expect(titleOfTrigger('表《Orders》的「State」变成「new」时处理')).toBe(
    'Takes rows of “Orders” when “State” becomes “new”',
  );
  expect(titleOfTrigger('订阅表《Orders》的行变更')).toBe('Follows the rows of “Orders”');
  expect(titleOfTrigger('Look at new mail')).toBe('Look at new mail');
});

// The order of the checks decides: a past time that never fired is expired before it is paused,
// while a future one is only paused.
test.each([
  [{ config: { kind: 'once', at: at(-1) }, lastFiredAt: at(-1) }, 'One-shot, already fired'],
  [{ config: { kind: 'once', at: at(-1) }, enabled: false }, 'Expired (missed while offline; not replayed)'],
  [{ config: { kind: 'once', at: at(1) }, enabled: false }, 'Paused'],
  [{ type: 'event', config: {} }, 'Armed, fires on event'],
  [{ config: { kind: 'interval' }, nextFireAt: null }, 'No longer fires'],
])('%j is "%s"', (fields, text) => {
  expect(describeStatus(hook(fields))).toBe(text);
});

// Two formatted results are compared with each other, so the test passes in whatever time zone it
// runs.
test('a time of the database is in UTC, and one that is none stays', () => {
  expect(formatMoment('2026-06-10 08:00:00')).toBe(formatMoment('2026-06-10T08:00:00Z'));
  expect(formatMoment('soon')).toBe('soon');
});
