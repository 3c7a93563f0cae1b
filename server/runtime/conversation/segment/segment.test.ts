/*
 * Checks which events are picked for the next summary and that turning them into text loses none
 * of the user's words. Each case spells a conversation as a short string, which `events` expands
 * into stored events numbered from 1, so an expected '1-4' means the first to the fourth word. No
 * model or store is called: `selectRange` and `formatRange` work on the events alone.
 */
import { describe, expect, it } from 'vitest';
import type { SessionEvent } from '../../session/types.ts';
import type { ContextSegment, StoredEvent } from '../store/index.ts';
import { formatRange, selectRange } from './range.ts';

/**
 * Events in short: `u` and `a` are texts of the user and the agent, `c12` calls tools 1 and 2, `r1` is a
 * result, `s` a notice; a capital letter stands for a text of 3000 tokens.
 */
const events = (short: string): SessionEvent[] =>
  short.split(' ').map((word, i) => {
    // Destructuring goes character by character, so `c12` gives the kind `c` and the ids '1' and
    // '2'; an id can't be longer than one character.
    const [kind = '', ...ids] = word;
    const content = kind === kind.toLowerCase() ? 'text' : '字'.repeat(3000);
    // `a` and `c` have no entry here and fall back to an assistant message below.
    const type = { u: 'user/message', r: 'tool/result', s: 'system/message' }[kind.toLowerCase()];
    return {
      type: type ?? 'assistant/message',
      content,
      seq: i + 1,
      eventId: `e${i + 1}`,
      ...(kind.toLowerCase() === 'c' && {
        toolCalls: ids.map(id => ({ id, name: 'look', arguments: '{}' })),
      }),
      ...(kind.toLowerCase() === 'r' && { toolCallId: ids[0] }),
    } as SessionEvent;
  });

describe('the part that is summarised next', () => {
  // With a cap of 7000, 'U A U A u' stops at 1-2: two texts make some 6000 tokens, over half the
  // cap, and a third would exceed it.
  it.each([
    ['ends before the latest turn', 'u a u a u', {}, '1-4'],
    ['begins behind the last summary', 'u a u a u', { summarisedUpTo: 2 }, '3-4'],
    ['ends before the tool calls in flight', 'u a u c1 r1 c2 r2', {}, '1-5'],
    ['holds no calls without all their results', 'u c12 r1 u', {}, '1-1'],
    ['keeps results together across a notice', 'U c12 r1 s R2 u a u', { inputCap: 4000 }, '1-1'],
    ['takes calls that were never answered once the chat went on', 'u c1 u a u', {}, '1-4'],
    ['is no larger than one summary can read', 'U A U A u', { inputCap: 7000 }, '1-2'],
    ['moves on past an event that is too large', 'U a u', { inputCap: 1000 }, '1-1'],
    ['moves on past it also when little lies before it', 'u a U a u', { inputCap: 1000 }, '1-3'],
    ['takes the latest turn too when forced', 'u a u a', { force: true }, '1-4'],
    ['is empty when nothing lies before the latest turn', 'u', {}, ''],
    ['is empty without any word of the user', 'a a', {}, ''],
    ['is the part whose summary failed', 'u a u a u', { pending: { startSeq: 1, endSeq: 2 } }, '1-2'],
    [
      'hides nothing before a part that another window marked',
      'u a u a u',
      { pending: { startSeq: 3, endSeq: 4 } },
      '1-4',
    ],
  ])('%s', (_, short, options, expected) => {
    // A row overrides only what it is about; the default cap is too high to end any range.
    const selection = { pending: null, summarisedUpTo: 0, inputCap: 100_000, force: false, ...options };
    const range = selectRange(
      events(short),
      selection as typeof selection & { pending: ContextSegment | null },
    );
    expect(range.length > 0 ? `${range[0]?.seq}-${range.at(-1)?.seq}` : '').toBe(expected);
  });
});

it('a summary is told of the pictures that the user has sent', () => {
  const [event] = events('u') as StoredEvent[];
  const images = [{ path: '/photo.png', bytes: 5, mention: '[photo.png]' }];
  expect(formatRange([{ ...event, images } as StoredEvent], 1000)).toEqual([
    expect.stringMatching(/text\n\[photo\.png\]$/),
  ]);
});

it('all of a message is summed up, however little the model is said to read at once', () => {
  // A user's text may be spread over several parts, but only tool results are ever shortened.
  const parts = formatRange(events('U') as StoredEvent[], 8);
  expect(parts.join('').match(/字/g)).toHaveLength(3000);
});
