/*
 * Checks the database module on a real file, which is deleted before each test. The query
 * functions share one connection that `initDb` puts in place, so a test has to call it before it
 * uses them. Two tests prepare a file with a connection of their own and close it before `initDb`
 * opens the same file. The others let `initDb` create the tables and then go through the query
 * functions.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, test, vi } from 'vitest';
import { DB_FILE } from '../config.ts';
import { addListener, broadcast } from '../events/sse.ts';
import { initDb, queryAll, queryGet, queryRun, runTransaction } from './db.ts';

beforeEach(() => {
  mkdirSync(dirname(DB_FILE), { recursive: true });
  // In WAL mode part of the data can be in the two files beside the database, so they have to go
  // with it.
  for (const end of ['', '-wal', '-shm']) rmSync(DB_FILE + end, { force: true });
});

const addJob = (id: string, title?: string) =>
  queryRun('INSERT INTO jobs (id, title) VALUES (?, ?)', [id, title]);
const jobIds = () => queryAll('SELECT id FROM jobs ORDER BY id').map(({ id }) => id);

test('brings the database of an older release up to date, and repeats that without change', () => {
  const old = new Database(DB_FILE);
  old.exec(`
    CREATE TABLE jobs (id TEXT PRIMARY KEY, title TEXT NOT NULL, agent TEXT);
    INSERT INTO jobs VALUES ('a', 'A', 'CrewAI:agent-001'), ('b', 'B', 'agent-002');
    CREATE TABLE map_nodes (id TEXT PRIMARY KEY, pipeline_id TEXT NOT NULL, name TEXT NOT NULL, start INTEGER);
    CREATE TABLE map_pipelines (id TEXT PRIMARY KEY, business_id TEXT NOT NULL, name TEXT NOT NULL);
    CREATE TABLE map_tables (id TEXT PRIMARY KEY, node_id TEXT NOT NULL, name TEXT NOT NULL);
    INSERT INTO map_pipelines VALUES ('p', 'biz', 'P');
    INSERT INTO map_nodes VALUES ('n', 'p', 'N', 1);
    INSERT INTO map_tables VALUES ('t', 'n', 'T'), ('u', 'gone', 'U');`);
  old.close();
  // Compares the SQL text of the tables too, so a second run that added a column or rebuilt a
  // table differently would show.
  const schema = () => queryAll('SELECT name, sql FROM sqlite_master ORDER BY name');

  initDb();
  const first = schema();
  initDb();
  expect(schema()).toEqual(first);
  expect(queryAll('SELECT id, agent, schedule_type, schedule_times FROM jobs')).toEqual([
    { id: 'a', agent: 'agent-001', schedule_type: 'daily', schedule_times: '["09:00"]' },
    { id: 'b', agent: 'agent-002', schedule_type: 'daily', schedule_times: '["09:00"]' },
  ]);
  // 't' gets its business by way of node 'n' and pipeline 'p'; 'u' names a node that doesn't
  // exist, so it stays without one but is kept.
  expect(queryAll('SELECT id, business_id FROM map_tables')).toEqual([
    { id: 't', business_id: 'biz' },
    { id: 'u', business_id: null },
  ]);
  expect(queryGet('SELECT * FROM map_nodes')).not.toHaveProperty('start');
});

test('finds the answers to questions that an older release has taken from chat platforms', () => {
  initDb();
  const askedAt = Date.UTC(2026, 0, 5, 8);
  const ask = (id: string, at: number) =>
    queryRun(
      `INSERT INTO message_log (id, type, to_agent, timestamp) VALUES (?, 'connector_message', 'ann', ?)`,
      [id, new Date(at).toISOString()],
    );
  // Sets no timestamp: when the turn began stands only in its task id, in milliseconds.
  const answer = (from: string, startedAt: number) => {
    const taskId = `nr-${startedAt}-x1y2z3`;
    const sql = `INSERT INTO message_log (id, type, from_agent, task_id) VALUES (?, 'chat', ?, ?)`;
    queryRun(sql, [from + taskId, from, taskId]);
    return taskId;
  };
  ask('answered', askedAt);
  ask('open', askedAt + 60_000);
  answer('ann', askedAt - 900);
  // This one is expected to win: it began 1 ms before the first question, the other turn of 'ann'
  // 900 ms before. That of 'ben' is at the very moment but of another agent, and for 'open' the
  // nearest turn of 'ann' is 60,001 ms away.
  const taskId = answer('ann', askedAt - 1);
  answer('ben', askedAt);
  // The first call only made the tables; this one finds the rows and links them.
  initDb();
  expect(queryAll('SELECT id, details_json FROM message_log WHERE to_agent IS NOT NULL ORDER BY id')).toEqual(
    [
      { id: 'answered', details_json: JSON.stringify({ taskId }) },
      { id: 'open', details_json: null },
    ],
  );
});

test('leaves the file as it was when a step fails', () => {
  const odd = new Database(DB_FILE);
  // A view has the name of a table that the schema needs, which makes a step fail.
  odd.exec('CREATE VIEW map_tables AS SELECT 1 AS id');
  odd.close();
  expect(() => initDb()).toThrow();
  const after = new Database(DB_FILE);
  // Read by a new connection, as `initDb` has closed its own. Tables created before the failing
  // step are rolled back with it.
  expect(after.prepare('SELECT name FROM sqlite_master').all()).toEqual([{ name: 'map_tables' }]);
  after.close();
});

test('binds a missing value as NULL and counts changes', () => {
  initDb();
  expect(
    queryRun('INSERT INTO jobs (id, title, agent) VALUES (?, ?, ?)', ['a', 'A', undefined]).changes,
  ).toBe(1);
  expect(queryGet('SELECT agent FROM jobs')).toEqual({ agent: null });
  // RETURNING makes the statement yield rows, so `queryRun` takes its other path and asks SQLite
  // for `changes()` afterwards.
  expect(queryRun('UPDATE jobs SET title = ? RETURNING id', ['B']).changes).toBe(1);
  expect(queryGet('SELECT 1 FROM jobs WHERE id = ?', ['b'])).toBeNull();
});

test('a transaction stores all or nothing, and only then tells of it', () => {
  initDb();
  const told = vi.fn();
  // Notes which jobs are there at the moment of the call, not at the end of the test.
  const stopListening = addListener((_event, data) => told(jobIds(), data));
  const fail = (id: string) => () => {
    addJob(id, id);
    broadcast('job_deleted', { id });
    throw new Error('no');
  };
  runTransaction(() => {
    addJob('a', 'A');
    broadcast('job_deleted', { id: 'a' });
    // The inner transaction is undone alone; the outer one catches the error and goes on.
    expect(() => runTransaction(fail('b'))).toThrow('no');
    expect(told).not.toHaveBeenCalled();
    runTransaction(() => addJob('c', 'C'));
  });
  expect(() => runTransaction(fail('d'))).toThrow('no');
  // @ts-expect-error Other requests would write into a transaction that waits.
  expect(() => runTransaction(async () => addJob('e', 'E'))).toThrow('promise');
  stopListening();
  // One call only: the events of 'b' and 'd' went with their rows. That 'c' is in the list shows
  // that the event of 'a' waited for the outer transaction to end.
  expect(told.mock.calls).toEqual([[['a', 'c'], { id: 'a' }]]);
  expect(jobIds()).toEqual(['a', 'c']);
});
