import { expect, test } from 'vitest';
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

  void read();
  expect(asked).toHaveLength(3);
});

test('only the last try can fail', async () => {
  const answers = [
    Promise.reject(new Error('away')),
    Promise.resolve('back'),
    Promise.reject(new Error('gone')),
  ];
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
