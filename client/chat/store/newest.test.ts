import { expect, test } from 'vitest';
import { keepNewest } from './newest.ts';
import { createMessage } from './records.ts';

test('keeps the user’s own talk, however much people on chat platforms ask', () => {
  const own = Array.from({ length: 60 }, (_, at) => createMessage({ sender: 'user', text: `own ${at}` }));
  const brought = Array.from({ length: 40 }, (_, at) => [
    createMessage({ sender: 'user', kind: 'connector_message', taskId: `t${at}`, text: `q${at}` }),
    createMessage({ sender: 'Ann', agentId: 'ann', taskId: `t${at}`, text: `a${at}` }),
  ]);
  const kept = keepNewest({ isReadUp: false }, [...own, ...brought.flat()]).map(({ text }) => text);
  expect(kept).toHaveLength(50 + 2 * 25);
  expect([kept[0], kept[50], kept[51]]).toEqual(['own 10', 'q15', 'a15']);
});
