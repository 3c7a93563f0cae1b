/*
 * Checks on a fake clock how notices replace one another, run out and are taken back. The tests
 * share one list.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { followErrors, useToast } from './toast.ts';

const { toasts, toast } = useToast();
const shown = () => toasts.value.map(({ message }) => message);

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs the returned function after each test; running the timers empties the list for the
  // next.
  return () => {
    vi.runAllTimers();
    vi.useRealTimers();
  };
});

test('a notice that comes again is shown once, and longer', () => {
  toast.error('No name');
  toast('Reading');
  // The repeat at 2500 ms lasts until 6500, not 4000.
  vi.advanceTimersByTime(2500);
  toast.error('No name');
  expect(shown()).toEqual(['Reading', 'No name']);
  vi.advanceTimersByTime(3500);
  expect(shown()).toEqual(['No name']);
});

test('the errors of a form end with it, and nothing else', () => {
  toast.error('Disk full');
  const endErrors = followErrors();
  toast.error('No name');
  toast.success('Saved');
  endErrors();
  expect(shown()).toEqual(['Disk full', 'Saved']);
});
