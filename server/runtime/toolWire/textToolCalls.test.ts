import { expect, test } from 'vitest';
import { findTextToolCalls } from './textToolCalls.ts';

const parameter = (name: string, value: string, string?: boolean) =>
  `<｜DSML｜parameter name="${name}"${string === undefined ? '' : ` string="${string}"`}>${value}<｜/DSML｜parameter>`;
const invoke = (name: string, ...parameters: string[]) =>
  `<｜DSML｜invoke name="${name}">\n${parameters.join('\n')}\n<｜/DSML｜invoke>`;
const block = (...body: string[]) => `<｜DSML｜tool_calls>${body.join('\n')}<｜/DSML｜tool_calls>`;

test.each([
  [
    'markup',
    `First. ${block(invoke('read', parameter('path', '007', true), parameter('limit', '20', false)), invoke('list', parameter('deep', 'maybe')))} Then.`,
    { read: { path: '007', limit: 20 }, list: { deep: 'maybe' } },
    'First.  Then.',
  ],
  ['markup with one call cut off', block('<｜DSML｜invoke name="delete">', invoke('read')), { read: {} }, ''],
  [
    'an object in a code fence',
    'Reading.\n```json\n{"tool": "read", "arguments": {"path": "a}\\"{"}}\n```',
    { read: { path: 'a}"{' } },
    'Reading.',
  ],
  ['an object without arguments', '{ "tool":"list"} now', { list: {} }, 'now'],
])('finds the calls in %s', (_, text, calls, cleaned) => {
  const found = findTextToolCalls(text)!;
  expect(Object.fromEntries(found.calls.map(call => [call.name, JSON.parse(call.arguments)]))).toEqual(calls);
  expect(found.cleaned).toBe(cleaned);
});

test.each([
  ['plain text', 'The "tool" is {ready}.'],
  ['an object that is cut off', 'So: {"tool": "read", "arguments": {"path": "a"'],
  ['a tool without a name', '{"tool": ""}'],
  ['broken JSON', '{"tool": read}'],
  ['markup that is not closed', `<｜DSML｜tool_calls>${invoke('read')}`],
  ['markup whose only call is not closed', block('<｜DSML｜invoke name="read">')],
])('finds none in %s', (_, text) => {
  expect(findTextToolCalls(text)).toBeNull();
});
