// @vitest-environment jsdom
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { whenComposed } from './composing.ts';

test('nobody waits for a word whose field has left the page', async () => {
  const field = document.createElement('input');
  const tell = (type: string) => field.dispatchEvent(new Event(type, { bubbles: true }));
  // The 150 ms outlast one 100 ms check, so false means the wait went on although the field was
  // looked at again.
  const isOver = (composed: Promise<void>) => Promise.race([composed.then(() => true), sleep(150, false)]);
  document.body.append(field);

  tell('compositionstart');
  const composed = whenComposed();
  expect(await isOver(composed)).toBe(false);
  tell('compositionend');
  await composed;

  tell('compositionstart');
  const removed = whenComposed();
  // No compositionend follows: the wait ends only because the next check finds the field
  // disconnected.
  field.remove();
  await removed;
});
