/*
 * Checks that keys are hidden even across pieces, and that text without them isn't delayed.
 */
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { hideInStream } from './vendorStreams.ts';

// In the second case the final 'sk-secret' is held back as a possible key and comes out when the
// stream ends.
test.each([
  [['no such key: sk-', 'secr', 'et-1, 再', '见'], 'no such key: ***, 再见'],
  [['sk-sk-secret-1 and sk-secret'], 'sk-*** and sk-secret'],
])('hides a key in %j', async (pieces, shown) => {
  const stream = hideInStream(['sk-secret-1', 'short']);
  for (const piece of pieces) stream.write(piece);
  stream.end();
  expect(await text(stream)).toBe(shown);
});

test('passes on at once what holds no key', async () => {
  const stream = hideInStream(['sk-secret-1']);
  stream.write('data: {}\n\n');
  expect(String(stream.read())).toBe('data: {}\n\n');
});
