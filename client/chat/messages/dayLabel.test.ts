// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { computed } from 'vue';
import { setClientLocale } from '../../shared/i18n.ts';

test('in a page that stays open, "today" becomes "yesterday" at midnight', async () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 1, 23, 58) });
  // Imported only now, so that whatever the module sets up while loading already runs on the faked
  // clock.
  const { dayLabel } = await import('./dayLabel.ts');
  setClientLocale('en-US');
  const label = computed(() => dayLabel(new Date(2027, 0, 1, 12).toISOString()));
  expect(label.value).toBe('Today');
  // From 23:58 this leads to 00:01 of the next day.
  vi.advanceTimersByTime(3 * 60_000);
  expect(label.value).toBe('Yesterday');
});
