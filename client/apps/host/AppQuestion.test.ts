// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clientI18n } from '../../shared/i18n.ts';
import AppQuestion from './AppQuestion.vue';

// Set before the question is mounted, so that its age advances only by the steps in the test.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the second click of a double-click in the page doesn’t refuse what the first one has asked for', async () => {
  const props = { appId: 'desk', wish: { permission: { knowledge: true } } };
  const question = mount(AppQuestion, { props, global: { plugins: [clientI18n] } });
  vi.advanceTimersByTime(200);
  await question.trigger('mousedown');
  expect(question.emitted('answer')).toBeUndefined();
  // Now 800 ms after mounting, against 200 ms at the first press.
  vi.advanceTimersByTime(600);
  await question.trigger('mousedown');
  // One event with the single argument false: the early press has added none.
  expect(question.emitted('answer')).toEqual([[false]]);
});
