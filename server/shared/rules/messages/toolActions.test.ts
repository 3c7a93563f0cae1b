/*
 * Checks how `describeActions` fits tool calls into a given number of characters. It narrows all
 * lines alike before it gives up the oldest, and the tests set the limit so that each of these
 * cases comes up.
 */
import { expect, test } from 'vitest';
import { describeActions, type ToolAction } from './toolActions.ts';

const add = (number: number): ToolAction => ({
  tool: 'add_table_row',
  params: JSON.stringify({ values_json: `{"invoice":"R-${number}","customer":"Smith & Co"}` }),
  result: JSON.stringify({ ok: true, text: 'x'.repeat(900) }),
  ok: true,
});

test('names each of many actions, and counts the oldest only when there is no other way', () => {
  const actions = Array.from({ length: 60 }, (_, index) => add(index + 100));
  // With some 100 characters of each result, 60 lines would need about 11,000, so the width of 20
  // is taken.
  const all = describeActions(actions, 9000);
  for (const { params } of actions) expect(all).toContain(/R-\d+/.exec(params)![0]);
  expect(all.length).toBeLessThan(9000);

  const few = describeActions(actions, 1000).split('\n');
  expect(few[0]).toMatch(/add_table_row × 5\d$/);
  expect(few.at(-1)).toContain('R-159');
  expect(describeActions([], 1000)).toBe('');
});

test('tells to whom a long text went, what has failed, and what nobody knows', () => {
  // Two arguments share a width of 400: the text is cut to 200, and the address behind it stays
  // whole.
  const params = JSON.stringify({ text: 'Dear customer '.repeat(500), to: ['smith@example.org'] });
  const told = describeActions(
    [
      { tool: 'send', params, result: 'Sent\nat ten', ok: true },
      { tool: 'send', params: '{}', result: 'Refused', ok: false },
      { tool: 'send', params: '{"text":"cut o', result: null, ok: false },
    ],
    5000,
  );
  // A null result is told as unknown although `ok` is false, and arguments that aren't valid JSON
  // are cut as plain text.
  expect(told).toMatch(
    /smith@example\.org"\]\} → Sent at ten\n- send \{\} → 失败：Refused\n.*→ 执行时被中断，结果未知$/,
  );
});
