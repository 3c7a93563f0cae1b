// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test } from 'vitest';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { idAndRequest } from './command.ts';
import { findCommand, offerCommands } from './index.ts';

// A fresh store for each test keeps a feature that one test switches on from changing the counts
// in another.
beforeEach(() => setActivePinia(createPinia()));

// Commands with a rule of their own, such as "/clear", refuse extra words, while the others need
// only begin the input. "/library-list" also begins with "/library", and the longer key wins.
test.each([
  ['/plan a trip', 'plan'],
  ['/ecrun anything', 'ecrun'],
  ['/ec-modify PD-001 shorter', 'ec-modify'],
  ['/ec', 'ec'],
  ['/jobmodify', 'jobmodify'],
  ['/clear', 'clear'],
  ['/clear all', undefined],
  ['/compact', 'compact'],
  ['/PLAN', undefined],
  ['/memory', undefined],
  ['/memory blue kettle', 'memory'],
  ['/search kettle', 'search'],
  ['/library lib-1 two words', 'library'],
  ['/library-list', 'library-list'],
  ['/index lib-1', 'index'],
  ['see /plan', undefined],
  ['/twin', undefined],
])('"%s" means %s', (input, key) => {
  expect(findCommand(input)?.key).toBe(key);
});

// Runs of spaces within a request shrink to one, but its line breaks stay.
test.each([
  ['/jobrun', '', ''],
  ['/jobrunning', '', ''],
  ['/jobrun  job-1', 'job-1', ''],
  ['/jobmodify job-1  add   a step \n- quickly', 'job-1', 'add a step \n- quickly'],
  ['/jobmodify job-1\nadd a step', 'job-1', 'add a step'],
])('"%s" is about "%s"', (input, id, request) => {
  expect(idAndRequest(input)).toEqual({ id, request });
});

// Fifteen commands are registered; without their features, "app" and "twin" drop out, which leaves
// 13. "card" matches no key, only the title of "plan".
test.each([
  ['', 13],
  ['EC', 3],
  ['jobm', 1],
  ['card', 1],
  ['nothing', 0],
])('"/%s" offers %i commands', (query, count) => {
  const titleOf = ({ key }: { key: string }) => (key === 'plan' ? 'A Card' : '');
  expect(offerCommands(query, titleOf)).toHaveLength(count);
});

// Just one feature is switched on, hence 14 and not 15.
test('the business map brings a command of its own', () => {
  useSettingsStore().setFeatures({ businessMap: true });
  expect(findCommand('/twin')?.key).toBe('twin');
  expect(findCommand('/twins')).toBeUndefined();
  expect(offerCommands('', () => '')).toHaveLength(14);
});
