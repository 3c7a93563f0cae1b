// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clientI18n } from '../i18n.ts';
import PageQuestion from './PageQuestion.vue';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The flags say whether the focus is on the deny button right after mounting and 300 ms later: a
// focused button keeps it only at first, an input through both checks, an iframe not even at
// first.
test.each([
  ['button', false, true],
  ['input', false, false],
  ['iframe', true, true],
])('a key that is pressed at a %s as the question comes doesn’t answer it', (tag, isAtOnce, isLater) => {
  const own = document.body.appendChild(document.createElement(tag));
  own.tabIndex = 0;
  own.focus();
  const question = mount(PageQuestion, {
    props: { title: 'Allow?', deny: 'No' },
    attachTo: document.body,
    global: { plugins: [clientI18n] },
  });
  const isAsked = () => document.activeElement?.textContent === 'No';
  expect(isAsked()).toBe(isAtOnce);
  // Fake time is moved on by hand, so the delay costs no real waiting.
  vi.advanceTimersByTime(300);
  expect(isAsked()).toBe(isLater);
  question.unmount();
  own.remove();
});
