// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { api, RequestError } from '../shared/api/index.ts';
import { sendUnsentTexts } from './sendUnsent.ts';

// The first test runs on fake timers; the second needs real ones again and puts its own spies on
// the api.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a text that can’t be saved now is tried again, also one that an earlier release has kept', async () => {
  vi.useFakeTimers();
  const kept = { title: 'D', stored: 'one', content: 'one two' };
  localStorage.setItem('vantrel-unsent-doc:d', JSON.stringify(kept));
  vi.spyOn(api, 'getDoc').mockResolvedValue({ id: 'd', title: 'D', folder: '', content: 'one\n\nthree' });
  // Only the first call fails; later ones get the answer that is set below.
  const sent = vi
    .spyOn(api, 'updateDoc')
    .mockRejectedValueOnce(new RequestError('disk full', { status: 500 }));
  sent.mockResolvedValue({ folder: '' });
  sendUnsentTexts();
  // Five seconds are less than the retry delay of ten: one call has failed and the text is still
  // kept. The thirty seconds after that go past the delay, so the second call comes and the entry
  // is dropped.
  await vi.advanceTimersByTimeAsync(5000);
  expect([sent.mock.calls.length, localStorage.length]).toEqual([1, 1]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(sent).toHaveBeenCalledTimes(2);
  expect(sent).toHaveBeenLastCalledWith('d', expect.objectContaining({ content: 'one two\n\nthree' }));
  expect(localStorage.length).toBe(0);
});

test('what an earlier release had sent before its window was closed isn’t written twice', async () => {
  const kept = { title: 'D', stored: 'one', sent: 'one two', content: 'one two three' };
  localStorage.setItem('vantrel-unsent-doc:d', JSON.stringify(kept));
  vi.spyOn(api, 'getDoc').mockResolvedValue({ id: 'd', title: 'D', folder: '', content: 'one two' });
  const sent = vi.spyOn(api, 'updateDoc').mockResolvedValue({ folder: '' });
  sendUnsentTexts();
  await vi.waitFor(() => expect(localStorage.length).toBe(0));
  // What was sent equals what the backend has, so it is the base of the merge and only " three" is
  // new. With "one" as base, both sides would have added " two".
  expect(sent).toHaveBeenCalledWith('d', expect.objectContaining({ content: 'one two three' }));
});
