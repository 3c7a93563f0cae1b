import { expect, test } from 'vitest';
import { isCancellation, isConfirmation, isRestIntent } from './intents.ts';

test.each([
  [' OK ', 'confirms'],
  ['好的', 'confirms'],
  ['好的，谢谢', ''],
  ['stop', 'cancels'],
  ['stop it', 'cancels'],
  ['stopwatch', ''],
  ['不', 'cancels'],
  ['不错', ''],
  ['我们都休息一下吧', 'rests'],
  ['我们来谈谈怎样让客户在周末也能好好休息', ''],
  ['休息的时间表我们明天再一起来讨论吧', 'rests'],
])('reads %j as a message that %s', (message, meaning) => {
  const meanings = [
    isConfirmation(message) && 'confirms',
    isCancellation(message) && 'cancels',
    isRestIntent(message) && 'rests',
  ];
  expect(meanings.filter(Boolean).join()).toBe(meaning);
});
