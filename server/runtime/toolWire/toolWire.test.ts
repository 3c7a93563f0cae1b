/*
 * Checks how tool calls and results are put into a consistent form. The first suite takes single
 * calls and looks at their arguments, ids and names; the second takes message lists, in which
 * every call must be followed by its own result. A built result names its id in its content by
 * default, so a wrong pairing shows in the expected text. The tables compare messages shortened to
 * one string each.
 */
import { describe, expect, it } from 'vitest';
import type { WireMessage } from '../llm/types.ts';
import {
  INVALID_ARGS_PLACEHOLDER,
  MISSING_TOOL_RESULT,
  normalizeToolCalls,
  sanitizeToolCallMessages,
} from './index.ts';

const assistant = (...ids: string[]): WireMessage => ({
  role: 'assistant',
  content: 'text',
  tool_calls: ids.map(id => ({ id, type: 'function', function: { name: 'look', arguments: '{}' } })),
});
const result = (id: string, content = `of ${id}`): WireMessage => ({
  role: 'tool',
  tool_call_id: id,
  content,
});
const notice: WireMessage = { role: 'system', content: 'notice' };
const user: WireMessage = { role: 'user', content: 'hi' };

describe('normalizeToolCalls', () => {
  // Nothing sent counts as no arguments, while JSON that is cut off or holds no object gets the
  // placeholder. A sound text keeps even its spaces, and a plain object is encoded.
  it.each([
    [undefined, '{}'],
    ['', '{}'],
    ['null', INVALID_ARGS_PLACEHOLDER],
    ['[1]', INVALID_ARGS_PLACEHOLDER],
    ['"text"', INVALID_ARGS_PLACEHOLDER],
    ['{"path":"a', INVALID_ARGS_PLACEHOLDER],
    [' { "a": 1 } ', ' { "a": 1 } '],
    [{ a: 1 }, '{"a":1}'],
  ])('reads the arguments %j', (args, expected) => {
    expect(normalizeToolCalls([{ id: 'x', name: 'look', arguments: args }])[0]?.arguments).toBe(expected);
  });

  it('gives every call a safe id of its own', () => {
    const calls = ['x', 'x', 'call:abc/1', 7, undefined].map(id => ({ id, name: 'look' }));
    const usedIds = new Set(['7']);
    const ids = normalizeToolCalls(calls, { prefix: 'step-7', usedIds }).map(call => call.id);
    // The suffix counts clashes, not places: 7 stands at index 3 but becomes 7-1, as '7' is in
    // use. An unfit or absent id is replaced by the prefix and the call's index, here 2 and 4.
    expect(ids).toEqual(['x', 'x-1', 'step-7-2', '7-1', 'step-7-4']);
  });

  // The tab stands at the end, so trimming the name instead of refusing it would fail here.
  it.each([
    ['mcp.server.tool', true],
    ['查询', true],
    ['two words', false],
    ['tab\t', false],
    ['', false],
    ['x'.repeat(257), false],
  ])('judges the name %j', (name, isUsable) => {
    const [call] = normalizeToolCalls([{ id: 'x', function: { name, arguments: '{}' } }]);
    expect(call?.name).toBe(isUsable ? name : 'invalid_tool_call');
  });
});

describe('sanitizeToolCallMessages', () => {
  it('answers a sound request itself', () => {
    const messages = [
      user,
      assistant('a', 'b'),
      result('a'),
      result('b'),
      notice,
      assistant('c'),
      result('c'),
    ];
    // toBe asks for the same array, not an equal copy.
    expect(sanitizeToolCallMessages(messages)).toBe(messages);
  });

  it.each<[string, WireMessage[], string[]]>([
    ['drops results without a call', [result('x'), user, result('y')], ['hi']],
    [
      'fills in a missing result',
      [assistant('a', 'b'), result('a')],
      ['a+b', 'a: of a', `b: ${MISSING_TOOL_RESULT}`],
    ],
    [
      'puts results in the order of the calls',
      [assistant('a', 'b'), result('b'), result('a')],
      ['a+b', 'a: of a', 'b: of b'],
    ],
    [
      'pairs calls that share an id in their order',
      [assistant('x', 'x', 'x'), result('x', '1'), result('x', '2')],
      ['x+x-1+x-2', 'x: 1', 'x-1: 2', `x-2: ${MISSING_TOOL_RESULT}`],
    ],
    [
      'keeps ids apart across the request',
      [assistant('x'), result('x', '1'), assistant('x'), result('x', '2')],
      ['x', 'x: 1', 'x-1', 'x-1: 2'],
    ],
    [
      'pairs by place where no ids were stored',
      [assistant('', ''), result('', '1'), result('', '2')],
      ['repair-0-0+repair-0-1', 'repair-0-0: 1', 'repair-0-1: 2'],
    ],
    [
      'moves a notice behind the results it parts',
      [assistant('a', 'b'), result('a'), notice, result('b')],
      ['a+b', 'a: of a', 'b: of b', 'notice'],
    ],
  ])('%s', (_, messages, expected) => {
    expect(sanitizeToolCallMessages(messages).map(inShort)).toEqual(expected);
  });

  it('splits a group that is too large for some endpoints', () => {
    const ids = Array.from({ length: 150 }, (_, i) => `c${i}`);
    const sent = sanitizeToolCallMessages([assistant(...ids), ...ids.map(id => result(id))]);
    const heads = sent.filter(message => message.role === 'assistant');
    // 150 calls make 64 + 64 + 22. Only the first part keeps the content, so the text isn't said
    // three times.
    expect(heads.map(head => [head.tool_calls?.length, head.content])).toEqual([
      [64, 'text'],
      [64, null],
      [22, null],
    ]);
    // Index 0 is the first head and 1 to 64 are its results, c0 to c63, so the second head follows
    // at 65.
    expect(sent[65]).toBe(heads[1]);
    expect(sent[66]).toEqual(result('c64'));
  });
});

/**
 * A message with calls is shown by their ids alone; its content is dropped.
 */
function inShort({ role, content, tool_calls, tool_call_id }: WireMessage): string {
  if (role === 'tool') return `${tool_call_id}: ${content}`;
  return tool_calls?.map(call => call.id).join('+') ?? String(content);
}
