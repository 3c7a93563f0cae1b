/*
 * Searches one conversation across four sources in the database: events, segment summaries,
 * put-away tasks and durable preferences. Each source returns rows of one shape that lie behind
 * the cursor; search merges them, cuts them to the limit and the token budget and writes a cursor
 * from the last item it hands out. All of it rests on one descending order of seq, kind and id,
 * which the SQL conditions and the sort in memory have to share. visibleEvents bounds each query,
 * so that a row counts only where its event is visible to the scope.
 */
import { queryAll } from '../../../models/db.ts';
import { holdsText } from '../../../shared/likePattern.ts';
import { fitting } from '../../window/cut.ts';
import type { ConversationScope } from '../types.ts';
import { text, wholeNumber } from './arguments.ts';
import { toStoredTime, visibleEvents } from './scope.ts';

/**
 * The queries fetch one character more, 501, which is how toItem learns that a text was cut
 * without loading all of it.
 */
const SNIPPET_LENGTH = 500;

export interface SearchArguments {
  query?: unknown;
  role?: unknown;
  type?: unknown;
  fromTimestamp?: unknown;
  toTimestamp?: unknown;
  cursor?: unknown;
  limit?: unknown;
}

export interface SearchItem {
  kind: 'event' | 'segment' | 'task' | 'preference';
  id: string;
  /**
   * A segment carries the number of its last event, a task or preference that of the event it came
   * from.
   */
  seq: number;
  type: string;
  role: string;
  timestamp: string;
  snippet: string;
  snippetTruncated: boolean;
  eventId?: string;
  fidelity?: string;
  segmentId?: string;
  taskId?: string;
  originEventId?: string;
  status?: string;
}

export interface SearchResult {
  items: SearchItem[];
  order: 'newest_first';
  nextCursor: string | null;
}

/** Where a page ended: the next one goes on behind it. */
interface Cursor {
  seq: number;
  kind: string;
  id: string;
}

/** Empty texts and open ends let everything through. */
interface Filter {
  role: string;
  type: string;
  from: string;
  to: string;
}

/** A row of any source: the columns that an item consists of, its text not longer than a snippet needs. */
type Hit = Omit<SearchItem, 'snippet' | 'snippetTruncated'> & { text: string };

/**
 * The first page reads behind this: the number is as high as an exact integer goes, so kind and id
 * do not matter yet.
 */
const BEFORE_EVERYTHING: Cursor = { seq: Number.MAX_SAFE_INTEGER, kind: '~', id: '' };

/**
 * Finds events, summaries and put-away tasks of the conversation, the newest first; no more of them than the
 * budget allows.
 */
export function search(
  scope: ConversationScope,
  args: SearchArguments,
  { tokenBudget = Infinity }: { tokenBudget?: number } = {},
): SearchResult {
  const limit = wholeNumber(args.limit, 20, 1, 50);
  const cursor = args.cursor ? readCursor(scope.agentId, text(args.cursor)) : BEFORE_EVERYTHING;
  const query = text(args.query);
  const from = toStoredTime(text(args.fromTimestamp)) ?? '';
  // Times are compared as texts, and "~" sorts after the digit that a stored time begins with, so
  // an open end excludes nothing.
  const to = toStoredTime(text(args.toTimestamp)) ?? '~';
  const filter = { role: text(args.role), type: text(args.type), from, to };

  // Four short lists are merged here, so that the database never sorts the texts of all matches.
  const hits = [
    ...findEvents(scope, query, filter, cursor, limit + 1),
    ...findSegments(scope, query, cursor, limit + 1),
    ...findColdTasks(scope, query, filter, cursor, limit + 1),
    ...findPreferences(scope, query, filter, cursor, limit + 1),
  ].sort(newestFirst);
  // Each source was asked for one row beyond the limit, which shows that there is more. With limit
  // 20 and 21 hits, 20 items leave one over; if the budget lets only 3 through, the cursor stands
  // on the third and the next page begins with the fourth.
  const items = fitting(hits.slice(0, limit).map(toItem), tokenBudget);
  const last = items.at(-1);
  return {
    items,
    order: 'newest_first',
    nextCursor: hits.length > items.length && last ? writeCursor(scope.agentId, last) : null,
  };
}

/** An empty query lets everything through. */
const holding = (query: string, columns: string[]): [sql: string, ...values: string[]] =>
  query ? holdsText(columns, query) : ['TRUE'];

function findEvents(
  scope: ConversationScope,
  query: string,
  { role, type, from, to }: Filter,
  after: Cursor,
  limit: number,
): Hit[] {
  const { condition, values } = visibleEvents(scope);
  const [holds, ...patterns] = holding(query, ['e.content', 'e.raw_content']);
  return queryAll<Hit>(
    `SELECT 'event' AS kind, e.event_id AS id, e.seq, e.event_type AS type, e.role, e.timestamp,
        e.event_id AS eventId, e.fidelity,
        SUBSTR(COALESCE(e.raw_content, e.content, ''), 1, ${SNIPPET_LENGTH + 1}) AS text
      FROM runtime_context_events e
      WHERE ${condition} AND e.seq <= ? AND (e.seq, 'event', e.event_id) < (?, ?, ?)
        AND (? = '' OR e.role = ?) AND (? = '' OR e.event_type = ?) AND e.timestamp BETWEEN ? AND ?
        AND ${holds}
      ORDER BY e.seq DESC LIMIT ?`,
    [
      ...[...values, after.seq, after.seq, after.kind, after.id],
      ...[role, role, type, type, from, to],
      ...[...patterns, limit],
    ],
  );
}

function findSegments(scope: ConversationScope, query: string, after: Cursor, limit: number): Hit[] {
  const { condition, values } = visibleEvents(scope);
  const [holds, ...patterns] = holding(query, ['s.summary']);
  return queryAll<Hit>(
    `SELECT 'segment' AS kind, s.segment_id AS id, s.end_seq AS seq, 'context/segment' AS type,
        'system' AS role, s.created_at AS timestamp, s.segment_id AS segmentId, s.status,
        SUBSTR(s.summary, 1, ${SNIPPET_LENGTH + 1}) AS text
      FROM runtime_context_segments s JOIN runtime_context_events e ON e.event_id = s.start_event_id
      WHERE s.agent_id = e.agent_id AND ${condition} AND s.summary <> ''
        AND (s.end_seq, 'segment', s.segment_id) < (?, ?, ?) AND ${holds}
      ORDER BY s.end_seq DESC, s.segment_id DESC LIMIT ?`,
    [...values, after.seq, after.kind, after.id, ...patterns, limit],
  );
}

function findColdTasks(
  scope: ConversationScope,
  query: string,
  { from, to }: Filter,
  after: Cursor,
  limit: number,
): Hit[] {
  // Tasks live in a JSON array, so JSON_EACH turns them into rows; a text that is not valid JSON
  // counts as an empty array instead of failing the search. Seq and time come from the origin
  // event, and a task whose origin event is not visible drops out.
  const { condition, values } = visibleEvents(scope);
  const [holds, ...patterns] = holding(query, ['t.text', 't.taskId']);
  return queryAll<Hit>(
    `SELECT 'task' AS kind, t.taskId AS id, e.seq, 'context/task' AS type, 'system' AS role, e.timestamp,
        t.taskId, t.originEventId, t.status, SUBSTR(t.text, 1, ${SNIPPET_LENGTH + 1}) AS text
      FROM (
        SELECT value ->> 'taskId' AS taskId, value ->> 'text' AS text, value ->> 'status' AS status,
          value ->> 'originEventId' AS originEventId
        FROM runtime_context_state, JSON_EACH(IIF(JSON_VALID(tasks_json), tasks_json, '[]'))
        WHERE agent_id = ?
      ) t CROSS JOIN runtime_context_events e ON e.event_id = t.originEventId
      WHERE t.status IN ('archived', 'superseded') AND ${condition} AND e.timestamp BETWEEN ? AND ?
        AND (e.seq, 'task', t.taskId) < (?, ?, ?)
        AND ${holds}
      ORDER BY e.seq DESC, t.taskId DESC LIMIT ?`,
    [...[scope.agentId, ...values, from, to], ...[after.seq, after.kind, after.id], ...[...patterns, limit]],
  );
}

/** What the user has said for good, where their own words of then are others. */
function findPreferences(
  scope: ConversationScope,
  query: string,
  { role, type, from, to }: Filter,
  after: Cursor,
  limit: number,
): Hit[] {
  // Preferences answer only a text query; a type filter or a role other than user rules them out.
  if (!query || type || (role && role !== 'user')) return [];
  const { condition, values } = visibleEvents(scope);
  const [holds, ...patterns] = holding(query, ['p.text']);
  // A preference is left out where the content of its event already matches, since findEvents
  // looks through the same column. COALESCE matters because NOT over NULL is NULL and would drop
  // the row. The patterns are bound twice, once for each condition.
  const [holdsAlready] = holding(query, ["COALESCE(e.content, '')"]);
  // The id is the position in the array, cast to text because SQLite ranks every integer below
  // every text: the comparison with the cursor's id would otherwise always be true.
  return queryAll<Hit>(
    `SELECT 'preference' AS kind, p.id, e.seq, 'context/preference' AS type, 'user' AS role, e.timestamp,
        e.event_id AS eventId, SUBSTR(p.text, 1, ${SNIPPET_LENGTH + 1}) AS text
      FROM (
        SELECT CAST(key AS TEXT) AS id, value ->> 'text' AS text, value ->> 'eventId' AS eventId
        FROM runtime_context_state, JSON_EACH(IIF(JSON_VALID(durable_json), durable_json, '[]'))
        WHERE agent_id = ?
      ) p CROSS JOIN runtime_context_events e ON e.event_id = p.eventId
      WHERE ${condition} AND e.timestamp BETWEEN ? AND ? AND (e.seq, 'preference', p.id) < (?, ?, ?)
        AND ${holds} AND NOT ${holdsAlready}
      ORDER BY e.seq DESC, p.id DESC LIMIT ?`,
    [scope.agentId, ...values, from, to, after.seq, after.kind, after.id, ...patterns, ...patterns, limit],
  );
}

/** The first item always counts: there is no way past it otherwise. */
function toItem({ text: found, ...hit }: Hit): SearchItem {
  return {
    ...hit,
    snippet: found.slice(0, SNIPPET_LENGTH),
    snippetTruncated: found.length > SNIPPET_LENGTH,
  };
}

/**
 * Must rank rows as the cursor conditions in the SQL do, or pages would skip or repeat some. At
 * the same seq a task comes first, then a segment, a preference and an event: the names of the
 * kinds in falling order.
 */
function newestFirst(a: Hit, b: Hit): number {
  return b.seq - a.seq || compare(b.kind, a.kind) || compare(b.id, a.id);
}

function compare(a: string, b: string): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

function writeCursor(agentId: string, { seq, kind, id }: Cursor): string {
  return Buffer.from(JSON.stringify({ agentId, seq, kind, id })).toString('base64url');
}

function readCursor(agentId: string, cursor: string): Cursor {
  try {
    // Text that is not JSON throws here, while a foreign agent or a broken seq falls through, so
    // each of them ends in the same error.
    const found = JSON.parse(Buffer.from(cursor, 'base64url').toString());
    if (found.agentId === agentId && Number.isInteger(found.seq))
      return { seq: found.seq, kind: text(found.kind), id: text(found.id) };
  } catch {
    // Whatever it was, it is none of ours.
  }
  throw new Error('INVALID_OR_FOREIGN_CURSOR');
}
