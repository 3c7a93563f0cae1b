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

test('keeps what agents tell the user, however many steps jobs go through meanwhile', () => {
  const step = (at: number) => createMessage({ sender: 'system', text: `step ${at}`, isStepNews: true });
  const notices = ['Kim wants 400 tents', 'Report has failed'].map(text =>
    createMessage({ sender: 'system', text }),
  );
  const steps = Array.from({ length: 90 }, (_, at) => step(at));
  const kept = keepNewest({ isReadUp: false }, [...notices, ...steps]).map(({ text }) => text);
  expect(kept).toHaveLength(2 + 50);
  expect([kept[0], kept[1], kept[2]]).toEqual(['Kim wants 400 tents', 'Report has failed', 'step 40']);
  const later = Array.from({ length: 60 }, (_, at) => createMessage({ sender: 'system', text: `${at}` }));
  const newest = keepNewest({ isReadUp: false }, [...notices, ...steps, ...later]).map(({ text }) => text);
  expect(newest).toEqual(later.slice(-50).map(({ text }) => text));
});
