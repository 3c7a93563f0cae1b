// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { api, RequestError } from '../shared/api/index.ts';
import { useToast } from '../shared/toast.ts';
import { useDocTexts } from './docTexts.ts';

// Fake timers would otherwise stay on for the next test.
afterEach(() => vi.useRealTimers());

test('what a full disk refuses counts as unsaved and is tried again by itself, told only once', async () => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  // Also answers the retries: a save that failed leaves its sent text behind, so the store reads
  // the document before it sends again.
  vi.spyOn(api, 'getDoc').mockResolvedValue({ id: 'd', title: 'D', content: 'one', folder: '' });
  const sent = vi.spyOn(api, 'updateDoc').mockRejectedValue(new RequestError('disk full', { status: 500 }));
  const texts = useDocTexts();
  await texts.load('d');
  texts.attach('d', { read: () => 'one two', show: () => true });
  texts.edited();
  await vi.advanceTimersByTimeAsync(2000);
  expect(useToast().toasts.value).toHaveLength(1);
  // The first save fails at 1.5 s and each failure plans the next try 10 s later: 11.5, 21.5 and
  // 31.5 s make four calls by 32 s. The retries stay silent, so the first toast has gone by then
  // and none has followed.
  await vi.advanceTimersByTimeAsync(30_000);
  expect([texts.isStuck('d'), useToast().toasts.value, sent.mock.calls.length]).toEqual([true, [], 4]);

  sent.mockResolvedValue({ folder: '' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(texts.isStuck('d')).toBe(false);
  // A success plans no further try, so the count stays at five.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sent).toHaveBeenCalledTimes(5);
  expect(sent).toHaveBeenLastCalledWith('d', expect.objectContaining({ content: 'one two' }), undefined);
});

// The columns are what became of the first save, what is typed after it, what the backend then
// holds, and the merged text. In the last row the backend's text equals the one first loaded, but
// " three" had been stored in between: its absence is a deletion to keep, and only "four" is
// added.
test.each([
  ['has arrived', ' four', 'ONE\n\ntwo three', 'ONE\n\ntwo three four'],
  ['was lost', ' four', 'ONE\n\ntwo', 'ONE\n\ntwo three four'],
  ['has arrived, and was deleted', '\n\nfour', 'one\n\ntwo', 'one\n\ntwo\n\nfour'],
])(
  'what was sent without an answer stands there once when others go on: it %s',
  async (what, more, theirs, merged) => {
    vi.useFakeTimers();
    setActivePinia(createPinia());
    const doc = (content: string) => ({ id: 'd', title: 'D', content, folder: '' });
    const read = vi.spyOn(api, 'getDoc').mockResolvedValue(doc('one\n\ntwo'));
    const sent = vi.spyOn(api, 'updateDoc').mockRejectedValueOnce(new RequestError('away'));
    const texts = useDocTexts();
    await texts.load('d');
    // The editor reads this variable at each save, so later typing is seen without attaching
    // again.
    let typed = 'one\n\ntwo three';
    texts.attach('d', { read: () => typed, show: () => true });
    texts.edited();
    await vi.advanceTimersByTimeAsync(2000);
    typed += more;
    texts.edited();
    // The number that the first save carried, given back by the backend, shows that it arrived;
    // undefined shows that it didn't.
    const lastSave = what === 'was lost' ? undefined : sent.mock.calls[0]![1].save;
    read.mockResolvedValue({ ...doc(theirs), lastSave });
    // A refusal with DOC_CHANGED is no failure: the store reads and merges once more and sends
    // again within the same save, without waiting for the 10 s retry.
    sent.mockRejectedValueOnce(new RequestError('', { status: 409, data: { code: 'DOC_CHANGED' } }));
    sent.mockResolvedValue({ folder: '' });
    await vi.advanceTimersByTimeAsync(2000);
    expect(sent).toHaveBeenLastCalledWith('d', expect.objectContaining({ content: merged }), undefined);
  },
);
