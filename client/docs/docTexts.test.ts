// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { api, RequestError } from '../shared/api/index.ts';
import { useToast } from '../shared/toast.ts';
import { useDocTexts } from './docTexts.ts';

afterEach(() => vi.useRealTimers());

test('what a full disk refuses counts as unsaved and is tried again by itself, told only once', async () => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  vi.spyOn(api, 'getDoc').mockResolvedValue({ id: 'd', title: 'D', content: 'one', folder: '' });
  const sent = vi.spyOn(api, 'updateDoc').mockRejectedValue(new RequestError('disk full', { status: 500 }));
  const texts = useDocTexts();
  await texts.load('d');
  texts.attach('d', { read: () => 'one two', show: () => true });
  texts.edited();
  await vi.advanceTimersByTimeAsync(2000);
  expect(useToast().toasts.value).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(30_000);
  expect([texts.isStuck('d'), useToast().toasts.value, sent.mock.calls.length]).toEqual([true, [], 4]);

  sent.mockResolvedValue({ folder: '' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(texts.isStuck('d')).toBe(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sent).toHaveBeenCalledTimes(5);
  expect(sent).toHaveBeenLastCalledWith('d', expect.objectContaining({ content: 'one two' }), undefined);
});
