// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { isEnter } from './keys.ts';

// Either sign of an input method is enough by itself: `isComposing`, or key code 229 with
// `isComposing` left false.
test.each([
  [{ key: 'Enter' }, true],
  [{ key: 'Enter', isComposing: true }, false],
  [{ key: 'Enter', keyCode: 229 }, false],
  [{ key: 'a' }, false],
])('the key press %j means "go": %s', (press, goes) => {
  expect(isEnter(new KeyboardEvent('keydown', press))).toBe(goes);
});
