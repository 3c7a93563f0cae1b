/*
 * Checks the letters of an avatar; `agent-001` gives AG because parts without letters are dropped.
 */
import { expect, test } from 'vitest';
import { getTextAvatar } from './avatar.ts';

test.each([
  ['Zhang San', 'ZS'],
  ['agent-001', 'AG'],
  ['007', '00'],
  ['研发助理', '研发'],
  ['  ', '?'],
])('the avatar of "%s" says %s', (name, text) => {
  expect(getTextAvatar(name).text).toBe(text);
});
