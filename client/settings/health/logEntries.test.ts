// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { senderOf, summaryOf } from './logEntries.ts';
import { formatUptime } from './parts.ts';

// A message wins over a title, and JSON text is parsed before either is looked for. JSON with
// neither is shown as it was written, so '{"total":4}' stays whole. "null" parses to null, which
// must not break the lookup, and missing content gives an empty line rather than "undefined".
test.each([
  [{ title: 'Report', message: 'Step failed' }, 'Step failed'],
  ['{"title":"Report"}', 'Report'],
  ['{"total":4}', '{"total":4}'],
  ['null', 'null'],
  ['Plain "words"', 'Plain "words"'],
  [[1, 2], '[1,2]'],
  [undefined, ''],
])('the line of an entry with the content %j is %j', (content, line) => {
  expect(summaryOf({ content })).toBe(line);
});

// An agent is found with or without the adapter's name before its id. One that is gone shows the
// part behind the colon, and a null sender gives an empty text.
test.each([
  [{ from: 'CrewAI:ann' }, 'Ann'],
  [{ from_agent: 'ann' }, 'Ann'],
  [{ from: 'CrewAI:gone' }, 'gone'],
  [{ from: null }, ''],
])('the sender of %j is "%s"', (entry, name) => {
  expect(senderOf(entry, [{ id: 'CrewAI:ann', name: 'Ann' } as ChatAgent])).toBe(name);
});

// The cases sit on the borders between units. From an hour on the seconds are dropped: 3725 is 1h
// 2m 5s and is shown as "1h 2m".
test.each([
  [0, '-'],
  [59, '59s'],
  [61, '1m 1s'],
  [3600, '1h 0m'],
  [3725, '1h 2m'],
])('%i seconds are shown as "%s"', (seconds, text) => {
  expect(formatUptime(seconds)).toBe(text);
});
