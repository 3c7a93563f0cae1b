/*
 * Checks which answers `sharedRead` takes, drops or reports as failed when questions overlap. The
 * first two tests keep the resolvers of their reads in `asked`, so they decide when each answer
 * comes; the last one hands out promises that are settled beforehand.
 */
import { expect, test, vi } from 'vitest';
import { sharedRead } from './sharedRead.ts';

test('whoever asks while a read runs shares one more, and older answers are dropped', async () => {
  const asked: ((answer: string) => void)[] = [];
  const taken: string[] = [];
  const read = sharedRead<string>(
    () => new Promise(resolve => asked.push(resolve)),
    answer => taken.push(answer),
  );
  const callers = [read(), read(), read()];
  asked[0]!('old');
  await Promise.resolve();
  await Promise.resolve();
  expect([asked.length, taken]).toEqual([2, []]);
  asked[1]!('new');
  await Promise.all(callers);
  expect(taken).toEqual(['new']);

  // The finished run has cleared `running`, so this call reads at once.
  void read();
  expect(asked).toHaveLength(3);
});

test('an event that comes during a read is newer than its answer, unless somebody has asked again since', async () => {
  const asked: (() => void)[] = [];
  const read = sharedRead(
    () => new Promise<void>(resolve => asked.push(resolve)),
    () => {},
  );
  void read();
  const first = read.settled();
  asked[0]!();
  expect(await first).toBe(true);

  void read();
  const outdated = read.settled();
  void read();
  const last = read.settled();
  asked[1]!();
  // The third read begins only after the second answer was dropped; until then `asked[2]` is
  // undefined, the call throws and `waitFor` tries again.
  await vi.waitFor(() => asked[2]!());
  // Question 3 was answered: that is later than the 2 `outdated` began with, but not later than
  // the 3 of `last`.
  expect([await outdated, await last, await read.settled()]).toEqual([false, true, true]);
});

test('only the last try can fail', async () => {
  const answers = [
    Promise.reject(new Error('away')),
    Promise.resolve('back'),
    Promise.reject(new Error('gone')),
  ];
  // A rejection nobody has handled yet would be reported as an error before its turn to be read.
  for (const answer of answers) answer.catch(() => {});
  const taken: string[] = [];
  const read = sharedRead(
    () => answers.shift() as Promise<string>,
    answer => taken.push(answer),
  );
  await Promise.all([read(), read()]);
  expect(taken).toEqual(['back']);
  await expect(read()).rejects.toThrow('gone');
});
