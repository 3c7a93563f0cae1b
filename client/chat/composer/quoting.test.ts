/*
 * Checks how a quote is put in front of a message, and where it is shortened.
 */
import { expect, test } from 'vitest';
import { withQuote } from './quoting.ts';

test('the agent reads the whole quote, line by line, and the chat shows its beginning', () => {
  const text = `One\n\n${'x'.repeat(800)}`;
  expect(withQuote('Why?', { senderName: 'Ada', text })).toEqual({
    quote: { senderName: 'Ada', text: text.slice(0, 500) },
    actualMessage: `【引用 Ada 的消息】\n> One\n> \n> ${'x'.repeat(800)}\n\nWhy?`,
  });
});

// The cut makes room for the ellipsis, so the result fills the limit exactly and the answer itself
// stays whole.
test('a quote that is too long for a message is cut', () => {
  const { actualMessage } = withQuote('Why?', { senderName: 'Ada', text: 'x'.repeat(20_000) });
  expect(actualMessage).toHaveLength(10_000);
  expect(actualMessage).toMatch(/x…\n\nWhy\?$/);
});
