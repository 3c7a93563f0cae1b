/*
 * Runs the conversation store through its index against a database that is set up once. Each test
 * talks as an agent with an id of its own, so event numbers start at 1 and no rows have to be
 * cleared in between. Small helpers append messages, close ranges with summaries and build the
 * result of a review. The tests then follow a conversation from single events over summary,
 * review, search and paged reading to the messages logged before the store.
 */
import { beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { reviewOf } from '../../../../testing/chat.ts';
import { initDb, queryGet } from '../../../models/db.ts';
import { addMessage } from '../../../models/messageLog.ts';
import type { NewSessionEvent } from '../../session/types.ts';
import { estimateTokens } from '../../window/tokens.ts';
import type { ConversationScope } from '../types.ts';
import {
  append,
  beginReview,
  cancelReview,
  commitSegment,
  completeReview,
  createPendingSegment,
  getEvent,
  getSnapshot,
  listActiveEvents,
  listEvents,
  prepareScope,
  type Recovery,
  read,
  resume,
  type StoredEvent,
  search,
  type TaskRecord,
} from './index.ts';

let scope: ConversationScope;
beforeAll(() => initDb());
beforeEach(({ task }) => {
  scope = { agentId: `agent-${task.id}` };
});

const user = (content: string, more: object = {}): NewSessionEvent => ({
  type: 'user/message',
  content,
  ...more,
});
const say = (...contents: string[]) => contents.map(content => append(scope.agentId, user(content)));

/** Closes the part of the conversation from one event to another with a summary. */
const summarise = (from: StoredEvent, to: StoredEvent, summary = 'summary') => {
  // A commit needs a segment that is still active, so the range is first marked as pending.
  // Afterwards the phase is COMPACTED, which the tests of the review build on.
  const range = { startSeq: from.seq, startEventId: from.eventId, endSeq: to.seq, endEventId: to.eventId };
  return commitSegment(scope, createPendingSegment(scope, range).segmentId, summary);
};

const recovery = (eventId: string, ...tasks: TaskRecord[]): Recovery => ({
  ...reviewOf(eventId),
  tasks,
  reviewedSegmentId: 's',
  reviewedAt: '',
});
const task = (taskId: string, status: TaskRecord['status'], originEventId: string): TaskRecord => ({
  taskId,
  text: `task ${taskId}`,
  status,
  originEventId,
});

describe('events', () => {
  it('are numbered, dated and stored once', () => {
    const [first] = say('one');
    const sent = append(
      scope.agentId,
      user('two', { eventId: `${scope.agentId}-2`, timestamp: '2030-01-02 03:04:05' }),
    );
    // A time without a zone is read as UTC and stored in one fixed form, which lets the search
    // compare times as texts.
    expect(sent).toMatchObject({
      seq: 2,
      timestamp: '2030-01-02T03:04:05.000Z',
      fidelity: 'raw',
      role: 'user',
    });
    // A known id returns the stored event: the new content is dropped and no number is used up, so
    // the next event gets 3.
    expect(append(scope.agentId, user('again', { eventId: sent.eventId }))).toEqual(sent);
    expect(say('three')[0]?.seq).toBe(3);
    expect(listEvents(scope).map(({ content }) => content)).toEqual(['one', 'two', 'three']);
    expect(() => append('other', user('x', { eventId: first?.eventId }))).toThrow(
      'EVENT_ID_BELONGS_TO_ANOTHER_AGENT',
    );
  });

  it('come back as they were', () => {
    const event: NewSessionEvent = {
      type: 'tool/result',
      toolCallId: 'c1',
      name: 'look',
      content: 'short',
      rawContent: 'long',
      ok: false,
    };
    append(scope.agentId, event);
    expect(listEvents(scope)[0]).toMatchObject(event);
  });
});

describe('a conversation with a summary', () => {
  it('goes on behind it, and names the phase', () => {
    const [one, two, three] = say('one', 'two', 'three') as [StoredEvent, StoredEvent, StoredEvent];
    const first = summarise(one, one);
    const second = summarise(two, two);
    expect(getSnapshot(scope)).toMatchObject({
      phase: 'COMPACTED',
      activeSegment: second,
      pendingSegment: null,
    });
    expect(listActiveEvents(scope)).toEqual([three]);
    expect(read(scope, { segmentId: first.segmentId })).toMatchObject({ segment: { status: 'archived' } });
    expect(() => summarise(one, one)).toThrow('SEGMENT_RANGE_ALREADY_COMMITTED');
  });

  it('takes up a summary that was never made', () => {
    const [one] = say('one') as [StoredEvent];
    const range = { startSeq: 1, startEventId: one.eventId, endSeq: 1, endEventId: one.eventId };
    const pending = createPendingSegment(scope, range);
    // The same range finds the same row again, so the id and the creation time are equal too.
    // Marking it leaves the phase alone; that changes with the commit.
    expect(createPendingSegment(scope, range)).toEqual(pending);
    expect(getSnapshot(scope)).toMatchObject({ phase: 'RUNNING', pendingSegment: pending });
  });

  it('is whole again for a chat window that was reset behind the summary', () => {
    const old = append(scope.agentId, user('old', { timestamp: '2030-01-01T00:00:00Z' }));
    append(scope.agentId, user('new', { timestamp: '2030-01-03T00:00:00Z' }));
    summarise(old, old);
    // The reset lies between the two events. The segment's first event is now hidden and the
    // segment with it, so this scope sees RUNNING while the agent's row still says COMPACTED.
    const afterReset = { ...scope, resetAt: '2030-01-02T00:00:00.000Z' };
    expect(getSnapshot(afterReset)).toMatchObject({ phase: 'RUNNING', activeSegment: null });
    expect(listActiveEvents(afterReset).map(({ content }) => content)).toEqual(['new']);
    expect(() => read(afterReset, { eventIds: [old.eventId] })).toThrow(
      `EVENT_NOT_FOUND_OR_FORBIDDEN:${old.eventId}`,
    );
  });
});

describe('a review', () => {
  let one: StoredEvent;
  beforeEach(() => {
    [one] = say('one') as [StoredEvent];
    summarise(one, one);
  });

  it('moves the conversation through its phases', () => {
    expect(() => completeReview(scope, recovery(one.eventId))).toThrow('REVIEW_NOT_ACTIVE');
    // Beginning twice is allowed, and a cancelled review is owed as before. After resume the next
    // review has to wait for another summary.
    beginReview(scope);
    beginReview(scope);
    cancelReview(scope);
    expect(getSnapshot(scope).phase).toBe('COMPACTED');
    beginReview(scope);
    expect(completeReview(scope, recovery(one.eventId)).phase).toBe('READY');
    resume(scope);
    expect(getSnapshot(scope).phase).toBe('RUNNING');
    expect(() => beginReview(scope)).toThrow('CANNOT_REVIEW_FROM_RUNNING');
  });

  it('is owed again when the scope cannot see what was accepted', () => {
    const old = append(scope.agentId, user('old', { timestamp: '2000-01-01T00:00:00Z' }));
    beginReview(scope);
    completeReview(scope, recovery(old.eventId));
    const afterReset = { ...scope, resetAt: '2001-01-01T00:00:00Z' };
    // The accepted review rests on an event that this scope cannot see, so it does not count here:
    // the phase falls back, resume is refused and a new review may begin.
    expect(getSnapshot(afterReset).phase).toBe('COMPACTED');
    expect(() => resume(afterReset)).toThrow('VALID_RECOVERY_REQUIRED');
    beginReview(afterReset);
  });

  it('puts away the completed tasks it leaves out, and loses none', () => {
    // One full round. The new event and its summary at the end bring the phase back to COMPACTED,
    // without which the next beginReview would throw.
    const review = (...tasks: TaskRecord[]) => {
      beginReview(scope);
      const snapshot = completeReview(scope, recovery(one.eventId, ...tasks));
      resume(scope);
      const [next] = say('more') as [StoredEvent];
      summarise(next, next);
      return snapshot.tasks.map(({ taskId, status }) => `${taskId} ${status}`);
    };
    const at = one.eventId;
    review(task('a', 'completed', at), task('b', 'superseded', at), task('c', 'active', at));
    // Task a was completed and is now left out, so it is archived; b keeps its status. In the next
    // round a is named again and loses its archived entry, while c goes the way a went before.
    expect(review(task('c', 'completed', at))).toEqual(['c completed', 'a archived', 'b superseded']);
    expect(review(task('a', 'active', at))).toEqual(['a active', 'c archived', 'b superseded']);
  });
});

describe('the search', () => {
  it('finds events, summaries and put-away tasks, the newest first, page by page', () => {
    const [one, two] = say('apple one', 'apple two', 'pear') as [StoredEvent, StoredEvent, StoredEvent];
    summarise(one, two, 'about an Apple');
    beginReview(scope);
    completeReview(
      scope,
      recovery(one.eventId, task('apple', 'archived', two.eventId), task('b', 'active', one.eventId)),
    );

    const found: string[] = [];
    let cursor: string | null = null;
    do {
      // A page of one item makes the cursor part rows with the same number: the task, the segment
      // and the second event all stand at seq 2, and the names of their kinds decide in falling
      // order. The first event follows at seq 1.
      const page = search(scope, { query: 'apple', limit: 1, cursor });
      found.push(...page.items.map(({ kind, snippet }) => `${kind}: ${snippet}`));
      cursor = page.nextCursor;
    } while (cursor);
    expect(found).toEqual([
      'task: task apple',
      'segment: about an Apple',
      'event: apple two',
      'event: apple one',
    ]);
  });

  it('takes the query word by word', () => {
    // Decomposed, the first letter is a U followed by a combining mark, while the query below has
    // it as one character.
    const fromMac = 'Übersicht'.normalize('NFD');
    say('100 % sure', '100 of them', 'snake_case', 'snakeXcase', 'a\\b', fromMac);
    const find = (query: string) => search(scope, { query }).items.map(({ snippet }) => snippet);
    // Percent sign, underscore and backslash stand for themselves here, though LIKE gives the
    // first two a meaning of their own. Both words have to occur, so "100 of them" is not found.
    expect([find('100 %'), find('e_c'), find('\\')]).toEqual([['100 % sure'], ['snake_case'], ['a\\b']]);
    expect(find('Übersicht')).toEqual([fromMac]);
  });

  it('narrows by role, type and time', () => {
    append(scope.agentId, user('early', { timestamp: '2030-01-01T00:00:00Z' }));
    append(scope.agentId, user('late', { timestamp: '2030-01-02T00:00:00Z' }));
    append(scope.agentId, {
      type: 'assistant/message',
      content: 'answer',
      timestamp: '2030-01-02T00:00:00Z',
    });
    const find = (args: object) => search(scope, args).items.map(({ snippet }) => snippet);
    // A date alone means its midnight in UTC, and both ends are inclusive: the events at exactly
    // 00:00 are found.
    expect(find({ role: 'user', fromTimestamp: '2030-01-02' })).toEqual(['late']);
    expect(find({ type: 'user/message', toTimestamp: '2030-01-01' })).toEqual(['early']);
  });

  it('finds everything in pages that fit the budget', () => {
    say(...Array.from({ length: 10 }, (_, i) => `${i} ${'long '.repeat(200)}`));
    const found: string[] = [];
    let cursor: string | null = null;
    do {
      const page = search(scope, { limit: 50, cursor }, { tokenBudget: 2000 });
      // The budget covers the items; the order and the cursor around them come on top, which the
      // margin of 200 allows for.
      expect(estimateTokens(JSON.stringify(page))).toBeLessThan(2200);
      found.push(...page.items.map(({ snippet }) => snippet.slice(0, 1)));
      cursor = page.nextCursor;
    } while (cursor);
    expect(found.join('')).toBe('9876543210');
  });

  it('refuses the cursor of another agent', () => {
    say('one', 'two');
    // Two events and a limit of one are needed to get a cursor: with a single event it would be
    // null, and the search would start at the top instead of refusing.
    const { nextCursor } = search(scope, { limit: 1 });
    expect(() => search({ agentId: 'other' }, { cursor: nextCursor })).toThrow('INVALID_OR_FOREIGN_CURSOR');
    expect(() => search(scope, { cursor: 'nonsense' })).toThrow('INVALID_OR_FOREIGN_CURSOR');
  });
});

describe('reading', () => {
  it('pages long texts and whole results', () => {
    const { eventId } = append(scope.agentId, {
      type: 'tool/result',
      toolCallId: 'c',
      name: 'look',
      content: 'spilled',
      rawContent: 'x'.repeat(300),
    });
    // A limit of 10 is raised to 256, so 300 characters need two pages: 256 and then 44. The long
    // text is what is read; modelContent holds the short one.
    expect(read(scope, { eventIds: [eventId], limitChars: 10 })).toMatchObject({
      events: [{ content: 'x'.repeat(256), nextOffset: 256, totalChars: 300, modelContent: 'spilled' }],
    });
    expect(read(scope, { eventIds: [eventId], offset: 256 })).toMatchObject({
      events: [{ content: 'x'.repeat(44), nextOffset: null }],
    });
  });

  it('keeps the files of pictures where an earlier release hands none of them to the model', () => {
    const images = [{ path: '/photo.png', bytes: 5, mention: '[photo.png]' }];
    const { eventId } = append(scope.agentId, user('look', { images }));
    expect(getEvent(scope, eventId)).toMatchObject({ images });
    expect(
      queryGet(
        `SELECT payload_json ->> '$.images' AS images FROM runtime_context_events WHERE event_id = ?`,
        [eventId],
      ),
    ).toEqual({ images: null });
  });

  it('holds no picture data and cuts long arguments, so that every event can be read', () => {
    const photo = { path: '/photo.png', bytes: 5, mention: '[photo.png]' };
    append(scope.agentId, user('look', { images: [`data:image/png;base64,${'A'.repeat(100_000)}`, photo] }));
    append(scope.agentId, {
      type: 'assistant/message',
      toolCalls: [{ id: 'c', name: 'write', arguments: 'y'.repeat(100_000) }],
    });
    // Together more than 200,000 characters went in; a result beyond 1000 tokens would throw.
    const result = read(scope, { limitChars: 256 }, { tokenBudget: 1000 });
    expect(result).toMatchObject({
      events: [{ imageCount: 2, imageFiles: ['[photo.png]'] }, { toolCalls: [{ name: 'write' }] }],
    });
  });

  it('shows all of it to a reader who follows its pages, however small they are', () => {
    const long = Array.from({ length: 3000 }, (_, i) => `word ${i}`).join(' ');
    const texts = [...Array.from({ length: 30 }, (_, i) => `message ${i}`), long, 'the end'];
    say(...texts);
    const seen: string[] = [];
    // The text "0" is truthy, unlike the number, so the loop starts; the null after the last page
    // ends it.
    for (let afterSeq: string | null = '0'; afterSeq; ) {
      const page = read(scope, { afterSeq }, { tokenBudget: 2000 }) as any;
      for (const { eventId, content, nextOffset } of page.events) {
        let text = content;
        // The long text has 28,889 characters, so its rest is fetched by offset before the next
        // event has its turn.
        for (let offset = nextOffset; offset; ) {
          const more = read(scope, { eventIds: [eventId], offset }, { tokenBudget: 2000 }) as any;
          text += more.events[0].content;
          offset = more.events[0].nextOffset;
        }
        seen.push(text);
      }
      afterSeq = page.nextCursor;
    }
    expect(seen).toEqual(texts);
  });

  it('goes through a range and refuses more than the budget', () => {
    say('one', 'two', 'three', 'four');
    // afterSeq is exclusive, so 1 begins with the second event, and the cursor is the number of
    // the last one returned, as text.
    expect(read(scope, { afterSeq: 1, limit: 2 })).toMatchObject({
      events: [{ content: 'two' }, { content: 'three' }],
      nextCursor: '3',
    });
    expect(() => read(scope, { limitChars: 256 }, { tokenBudget: 10 })).toThrow(
      /^READ_RESPONSE_BUDGET_EXCEEDED:\d+\/10 tokens；/,
    );
    expect(() => read(scope, { eventIds: Array(21).fill('x') })).toThrow('INVALID_EVENT_IDS');
  });
});

describe('chats from before the store', () => {
  const log = (id: string, from: string, content: string, timestamp: string, type = 'chat') =>
    addMessage({
      id: `${scope.agentId}-${id}`,
      type,
      from,
      to: from === scope.agentId ? 'dashboard' : scope.agentId,
      content,
      timestamp,
    });

  it('are taken over once and put behind a segment that calls for a review', () => {
    const { agentId } = scope;
    log('1', 'dashboard', 'first', '2030-01-01 10:00:00');
    log('2', agentId, 'answer', '2030-01-01T10:00:01.000Z');
    log('x', 'system', 'a notice', '2030-01-01 10:00:02', 'workflow_done');
    log('3', 'dashboard', 'second', '2030-01-01 10:00:03');
    log('4', agentId, 'another', '2030-01-01 10:00:04');
    log('5', 'dashboard', 'now', '2030-01-01 10:00:05');
    const options = { excludeMessageId: `${agentId}-5` };
    // All messages lie before this reset, so nothing is taken over, and that must not count as
    // done: the next call still has to find them.
    prepareScope({ ...scope, resetAt: '2030-01-02T00:00:00Z' }, options);
    expect(getSnapshot(scope).phase).toBe('RUNNING');
    prepareScope(scope, options);
    // Without the exclusion message 5 would now qualify, but the chats are taken over once, so it
    // stays out.
    prepareScope(scope);

    expect(listEvents(scope).map(({ type, content }) => [type, content])).toEqual([
      ['user/message', 'first'],
      ['assistant/message', 'answer'],
      ['user/message', 'second'],
      ['assistant/message', 'another'],
    ]);
    // Of the four messages taken over, the first exchange goes into the segment and the last one
    // stays active.
    expect(getSnapshot(scope)).toMatchObject({
      phase: 'COMPACTED',
      activeSegment: { startSeq: 1, endSeq: 2 },
    });
    expect(listActiveEvents(scope).map(({ content }) => content)).toEqual(['second', 'another']);
  });

  it('need no review where the agent has only worked for others', () => {
    for (const at of [1, 2]) {
      log(`${at}`, 'system', 'Take this over', `2030-01-01 10:00:0${at}`, 'node_closeout');
      log(`${at}r`, scope.agentId, 'Taken over', `2030-01-01 10:00:0${at}`);
    }
    prepareScope(scope);
    // The requests come from system and not from the dashboard, so the segment is made but the
    // phase stays RUNNING.
    expect(getSnapshot(scope)).toMatchObject({ phase: 'RUNNING', activeSegment: { endSeq: 2 } });
  });

  it('leave a new chat alone', () => {
    prepareScope(scope);
    say('first');
    prepareScope(scope);
    expect(getSnapshot(scope)).toMatchObject({ phase: 'RUNNING', activeSegment: null });
  });
});
