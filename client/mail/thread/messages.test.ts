// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { MailAttachment, MailMessage } from '../../../server/shared/records/mail.ts';
import { inlinePictures } from '../../../server/shared/rules/text/inlinePictures.ts';
import { newestOfOthers } from './answers.ts';

test('an answer to a thread answers the newest mail of others', () => {
  const from = (id: string, address: string) => ({ id, from: [{ name: '', address }] }) as MailMessage;
  const [bob, cy, own] = [from('1', 'bob@x'), from('2', 'cy@x'), from('3', 'ann@x')];
  // The last mail is Ann's own, so the search from the end passes over it and stops at Cy's.
  expect(newestOfOthers([bob!, cy!, own!], ['ann@x'])).toBe(cy);
  // With nothing but own mail, the last one is answered after all.
  expect(newestOfOthers([own!], ['ann@x'])).toBe(own);
  // Sent from Ann's address, but replies go to Kim, so it counts as somebody else's mail.
  const request = { ...from('4', 'ann@x'), replyTo: [{ name: 'Kim', address: 'kim@x' }] };
  expect(newestOfOthers([bob!, request, own!], ['ann@x'])).toBe(request);
});

test('only pictures that the text shows are no files of a mail', () => {
  const file = (contentId: string | null, mimeType = 'image/png', available = true) =>
    ({ contentId, mimeType, available }) as MailAttachment;
  // The second id matches 'cid:a%20b' once that is decoded and the angle brackets are dropped.
  const shown = [file('logo@x'), file('<a b>')];
  // Each file misses one condition: an id, a mention in the text, an image type, or being
  // available. The text names the last two, so the mention alone isn't enough.
  const files = [
    file(null),
    file('other'),
    file('terms', 'application/pdf'),
    file('large', 'image/png', false),
  ];
  const html = '<img src="cid:logo@x"><img src=cid:a%20b><a href="cid:terms"><img src="cid:large">';
  expect(inlinePictures(html, [...files, ...shown])).toEqual(shown);
});
