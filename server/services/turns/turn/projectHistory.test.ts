/*
 * Checks how saved replies turn back into session events: in the order of their timeline where it
 * is complete, otherwise as one message with all calls. Small builders make the segments, and the
 * outline reduces each event to a line, so that order and arguments can be compared.
 */
import { expect, test } from 'vitest';
import type { HistoryItem, TurnSegment } from '../../../shared/records/chat.ts';
import { projectHistoryEvents } from './projectHistory.ts';

const text = (content: string, stale = false): TurnSegment => ({ type: 'text', text: content, stale });
/**
 * The params differ from those in the steps, which shows which of the two was used. A null result
 * means that none was stored.
 */
const tool = (name: string, result: string | null = 'ok'): TurnSegment => ({
  type: 'tool',
  name,
  params: { of: name },
  ms: 1,
  ok: true,
  result,
  pending: false,
});
const notice = (content: string, pending = false): TurnSegment => ({
  type: 'notification',
  id: 'n1',
  kind: 'agent_message',
  fromAgentId: null,
  fromName: null,
  text: '',
  content,
  timestamp: null,
  pending,
});
const reply = (item: Partial<HistoryItem>) => projectHistoryEvents([{ role: 'assistant', ...item }]);
/** What matters of the events, one line each. */
const outline = (events: ReturnType<typeof projectHistoryEvents>) =>
  events.map(event =>
    event.type === 'assistant/message'
      ? `says ${event.content}${(event.toolCalls ?? []).map(call => ` → ${call.name} ${call.arguments}`).join('')}`
      : `${event.type} ${event.content}`,
  );

test('replays a turn in the order in which it happened', () => {
  const events = projectHistoryEvents([
    { role: 'user', content: 'Look it up' },
    {
      role: 'assistant',
      content: 'all text',
      steps: [{ name: 'a', params: '{"x":1}' }, { name: 'b' }],
      segments: [
        text('cut off', true),
        text('First.'),
        tool('a'),
        tool('b', null),
        notice('Hurry up'),
        notice('never read', true),
        text('Done.'),
      ],
    },
  ]);
  // The stale text and the pending notice are left out. Call a takes its arguments from its step;
  // b has none there and falls back to its segment. No text parts the two calls, so they share one
  // message.
  expect(outline(events)).toEqual([
    'user/message Look it up',
    'says First. → a {"x":1} → b {"of":"b"}',
    'tool/result ok',
    'tool/result （历史工具结果未持久化）',
    'system/message Hurry up',
    'says Done.',
  ]);
  // The 1 in the ids is the position: one event, the user's, comes before this reply.
  expect(events[1]).toMatchObject({ toolCalls: [{ id: 'hist-1-0' }, { id: 'hist-1-1' }] });
  expect(events[2]).toMatchObject({ toolCallId: 'hist-1-0', name: 'a' });
});

test('keeps every call of a turn whose timeline lost one', () => {
  // Two steps against one tool segment: the timeline can't stand for the turn, so the steps are
  // replayed instead.
  const events = reply({
    content: 'Done.',
    thinking: 'Hm',
    steps: [{ name: 'a', params: '{"cut' }, { name: 'b' }],
    segments: [tool('b')],
  });
  // The broken JSON of a is replaced by a valid marker, and b, which has no params, gets an empty
  // object.
  expect(outline(events).slice(0, 1)).toEqual(['says Done. → a {"_corrupted": true} → b {}']);
  // One message and a result for each of its two calls.
  expect(events).toHaveLength(3);
  expect(events[0]).toMatchObject({ reasoning: 'Hm' });
});

test('cuts long results and says how long they were', () => {
  // The first event is the message with the call, the second its result.
  const [, result] = reply({ steps: [{ name: 'a', result: 'x'.repeat(4000) }] });
  expect(result!.content).toBe(`${'x'.repeat(3000)}\n…（已截断，共 4000 字符）`);
});
