/*
 * Runs `composeMessage` on one picture in a direct chat, where setting `userVisibleText` is what
 * makes its path join the content.
 */
import { expect, test } from 'vitest';
import { composeMessage } from './outgoing.ts';

test('tells where a picture is when the agent is to plan work with it, and else just shows it', () => {
  const files = [{ path: '/up/1.png', name: 'shot.png', isImage: true }];
  const compose = (options: object) => composeMessage({ type: 'p2p', files }, '/plan a print', options);
  const planned = compose({ actualMessage: 'Make a plan', userVisibleText: '/plan a print' });
  expect(planned).toEqual({
    content: 'Make a plan [已上传文件: /up/1.png]',
    images: files,
    shown: { text: '/plan a print', attachments: files },
  });
  // Without `actualMessage` the typed text itself is the content, slash and all.
  expect(compose({}).content).toBe('/plan a print');
});
