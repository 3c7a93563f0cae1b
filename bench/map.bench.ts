/*
 * Measures the map's backend with a table of 100,000 rows and a history of 10,000 runs. The bulk
 * of the data is written straight into the backend's database through a second connection, which
 * also runs the bare statements for comparison. Single requests come first, then the wait of
 * others while rows change and a map is open, and last a workflow run by itself and as part of a
 * batch. The later parts build on the earlier ones: they use the same rows, the same counter of
 * changes and the same stream of events.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { startBackend, waitUntil } from '../testing/backend.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, finish } from '../testing/jobs.ts';
import { addNodes, addTable, mapCalls } from '../testing/map.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { median, report } from './measure.ts';

const ROWS = 100_000;
const NODES = 500;
const RUNS = 10_000;
const STATES = ['new', 'writing', 'written', 'filmed', 'out'];

await using model = await startModelServer();
model.answerAlways(finish);
await using backend = await startBackend(withModel(model));
const call = mapCalls(backend);
const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));

const nodes = await addNodes(backend, ...Array.from({ length: NODES }, (_, i) => `Node ${i}`));
const [first, second] = nodes as [string, string];
const { id: tableId, ids } = await addTable(backend, first, 'Topics', [
  { name: 'Title' },
  { name: 'State', type: 'select', options: STATES },
  { name: 'Length', type: 'number' },
]);
/**
 * Rows keep their values under column ids, not names, so these are needed wherever the JSON is
 * written or queried.
 */
const [title, state, length] = [ids.Title!, ids.State!, ids.Length!];
// Gives the second node a contract that consumes rows in the state 'written', which a fifth of the
// rows have at the start.
await call(`PUT /nodes/${second}/contract`, { contract: { consumes: [{ tableId, state: 'written' }] } });

const addRow = db.prepare(`INSERT INTO map_table_rows (id, table_id, values_json) VALUES (?, ?, ?)`);
const rowIds = Array.from({ length: ROWS }, () => randomUUID());
// One transaction for all rows; committing each insert by itself would take far longer. Row 7
// becomes "Topic number 7", 'written', 7. Row 99,999 is 'out', which the filter with one hit
// relies on.
db.transaction(() => {
  for (const [i, id] of rowIds.entries()) {
    const values = { [title]: `Topic number ${i}`, [state]: STATES[i % 5], [length]: i };
    addRow.run(id, tableId, JSON.stringify(values));
  }
})();
/**
 * 32 characters times 500 make 16,000 in each run, so reading the context of all 10,000 runs is
 * costly for the overview and its baseline alike.
 */
const knowledge = { schemaVersion: 1, promptBlock: 'What the node says about tents. '.repeat(500) };
const addRun = db.prepare(
  `INSERT INTO job_executions (id, job_id, status, started_at, context_json)
    VALUES (?, 'job', 'completed', datetime('now', ?), ?)`,
);
// Spreads the runs one minute apart, from 10,000 minutes ago for the first to one minute ago for
// the last. Each node gets 20 of them.
db.transaction(() => {
  for (let i = 0; i < RUNS; i++) {
    const context = JSON.stringify({ nodeId: nodes[i % NODES], knowledge });
    addRun.run(randomUUID(), `-${RUNS - i} minutes`, context);
  }
})();

// Otherwise the backend would do it in the middle of what is measured.
db.pragma('wal_checkpoint(TRUNCATE)');

/** The middle of several times in milliseconds, after a first try. */
async function time(work: () => unknown): Promise<number> {
  // Twelve rounds, of which the first is dropped; the sixth of the other eleven in order of size
  // is the answer.
  const times: number[] = [];
  for (let round = 0; round < 12; round++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  return median(times.slice(1));
}

/**
 * The quotes keep an id with a dash or a dot in it one single key of the JSON path.
 */
const path = `$."${state}"`;
const get = (query: string) => () => call(`GET /tables/${tableId}/rows?${query}`);
/**
 * Prepared once, outside the clock, so only running the statement and collecting its rows is
 * measured.
 */
const statement = (sql: string, ...params: unknown[]) => {
  const prepared = db.prepare(sql);
  return () => prepared.all(...params);
};
const OF_TABLE = 'SELECT * FROM map_table_rows WHERE table_id = ?';
const filters = encodeURIComponent(JSON.stringify({ [state]: 'out', [length]: ROWS - 1 }));
/**
 * The counter goes up before the values are read, so each call writes a new state and length: the
 * first sends 'writing' and 1. No change repeats the one before it.
 */
let changes = 0;
const change = (id: string) =>
  call(`PATCH /rows/${id}`, { values: { [state]: STATES[++changes % 5], [length]: changes } });
const update = db.prepare(`UPDATE map_table_rows SET values_json = json_set(values_json, ?, ?) WHERE id = ?`);
/**
 * The reads come before the change of a row, so they see the table as it was filled. The two
 * changes go to different rows, 5 and 6, and don't touch the one that the filter and the search
 * look for.
 */
const comparisons: [string, () => unknown, () => unknown][] = [
  ['first page', get(''), statement(`${OF_TABLE} LIMIT 200`, tableId)],
  [
    'filter with one hit',
    get(`filters=${filters}`),
    statement(`${OF_TABLE} AND json_extract(values_json, ?) = ?`, tableId, `$."${length}"`, ROWS - 1),
  ],
  [
    'search with one hit',
    get(`q=number%20${ROWS - 1}`),
    statement(`${OF_TABLE} AND values_json LIKE ?`, tableId, `%number ${ROWS - 1}%`),
  ],
  [
    'counts by state',
    () => call(`GET /tables/${tableId}/aggregate`),
    statement(
      'SELECT json_extract(values_json, ?), COUNT(*) FROM map_table_rows WHERE table_id = ? GROUP BY 1',
      path,
      tableId,
    ),
  ],
  ['change of one row', () => change(rowIds[5]!), () => update.run(path, 'new', rowIds[6])],
  [
    `overview of ${NODES} nodes with ${RUNS} runs`,
    () => call('GET /overview'),
    statement(
      `SELECT json_extract(context_json, '$.nodeId'), status FROM job_executions WHERE context_json IS NOT NULL`,
    ),
  ],
];
for (const [name, ours, bare] of comparisons) {
  report(`${name}, over the bare statement`, await time(ours), await time(bare), 'ms');
}

/** The longest time that another request waits within some seconds. */
async function longestWait(seconds: number): Promise<number> {
  // Requests go one at a time with a pause of 5 ms. One that is open when the time is up is still
  // counted.
  const end = performance.now() + seconds * 1000;
  let longest = 0;
  while (performance.now() < end) {
    const startedAt = performance.now();
    await backend.request('/health');
    longest = Math.max(longest, performance.now() - startedAt);
    await new Promise(resolve => setTimeout(resolve, 5));
  }
  return longest;
}
/**
 * Taken before the events are followed and rows change, as the figure to compare with.
 */
const quiet = await longestWait(3);
const events = await backend.events();
let seen = events.of('table_updated').length;
let isOpen = true;
/**
 * Plays a page that loads the map again when a table changes. seen is updated before the requests
 * go out, so changes that arrive meanwhile start another round at once, however many there were.
 * Checking isOpen inside the wait lets it end without another event.
 */
const openMap = (async () => {
  while (isOpen) {
    await waitUntil(() => !isOpen || events.of('table_updated').length > seen, 60_000, 5);
    seen = events.of('table_updated').length;
    const paths = ['', '/overview', '/contract-status', '/flow', '/tables'];
    await Promise.all(paths.map(each => call(`GET ${each}`)));
  }
})();
/**
 * Doesn't wait for answers, so a slow backend doesn't lower the pace. The twelve timed changes
 * left the counter at 12, so this starts with row 12 and moves on by one each time.
 */
const agent = setInterval(() => void change(rowIds[changes]!), 100);
const busy = await longestWait(5);
clearInterval(agent);
// Ends the loop, whose last requests must be finished before the next measurement starts.
isOpen = false;
await openMap;
report('longest wait while ten rows a second change and a map is open, over a quiet one', busy, quiet, 'ms');

const { id: jobId } = await addJob(backend, [{ title: 'One' }]);
await call('POST /mounts', { nodeId: second, itemType: 'workflow', itemId: jobId });
const ends = () => events.of('workflow_completed').length;
/**
 * The count is taken before the start, so a run that completes before the request is even answered
 * isn't missed.
 */
const plain = await time(async () => {
  const before = ends();
  await backend.json('/api/workflow/start', { body: { jobId, nodeId: second } });
  await waitUntil(() => ends() > before, 10_000, 1);
});
const { id: small } = await addTable(backend, second, 'Small', [{ name: 'Title' }]);
for (let i = 0; i < 20; i++) await call(`POST /tables/${small}/rows`, {});
/**
 * One clock for the whole batch, divided by its 20 rows, so starting the batch is shared among
 * them.
 */
const startedAt = performance.now();
await call(`POST /tables/${small}/run-batch`, { jobId });
await events.next('table_batch_done', undefined, 60_000);
report('one row of a batch, over a plain run', (performance.now() - startedAt) / 20, plain, 'ms');
db.close();
