/*
 * Measures a table page with 10,000 rows in four ways: how soon an agent's change shows, how many
 * requests the page makes during a run of changes, how long all rows take to load by scrolling,
 * and how smoothly they scroll. The baselines are the live event itself, the number of changes and
 * a plain HTML table of the same size. The rows are written to the database first and the page is
 * reloaded after that. The loading by scrolling has to come before the frame count, which is meant
 * to run over the full table.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { openWorkbench } from '../testing/browser.ts';
import { addNodes, addTable, mapCalls, showMap } from '../testing/map.ts';
import { countFrames, reportFrames, scroll, scrollThrough } from './frames.ts';
import { median, report } from './measure.ts';

const ROWS = 10_000;
const CHANGES = 100;
/** How long an agent needs for one row, at its fastest. */
const PACE_MS = 10;

await using workbench = await openWorkbench({ prepare: showMap });
const { page, backend } = workbench;
const call = mapCalls(backend);
const [node] = await addNodes(backend, 'Stock');
const { id: tableId, ids } = await addTable(backend, node!, 'Parts', [
  { name: 'Part' },
  { name: 'State', type: 'select', options: ['new', 'ordered', { value: 'there', terminal: true }] },
  ...Array.from({ length: 8 }, (_, at) => ({ name: `Measure ${at}`, type: 'number' })),
]);
/**
 * Writes into the backend's own database file, which spares 10,000 requests.
 */
const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
const addRow = db.prepare('INSERT INTO map_table_rows (id, table_id, values_json) VALUES (?, ?, ?)');
const rowIds = Array.from({ length: ROWS }, () => randomUUID());
// One transaction for all rows means one commit instead of 10,000.
db.transaction(() => {
  for (const [at, id] of rowIds.entries()) {
    // Values are stored under column ids, not names. Each number follows from its place: row 5 has
    // 15 in "Measure 3".
    const measures = Array.from({ length: 8 }, (_, i) => [ids[`Measure ${i}`], at * i]);
    const values = { [ids.Part!]: `Part ${at}`, [ids.State!]: 'new', ...Object.fromEntries(measures) };
    addRow.run(id, tableId, JSON.stringify(values));
  }
})();
db.close();

// The rows came in past the backend, so the open page has heard nothing of them and must load
// afresh.
await page.reload();
await page.getByRole('button', { name: 'Business Twin' }).click();
await page.getByRole('button', { name: 'Business of Stock' }).click();
await page.getByText('Parts', { exact: true }).last().click();
await page.getByRole('cell', { name: 'Part 0' }).waitFor();

const events = await backend.events();
const change = (id: string, text: string) => call(`PATCH /rows/${id}`, { values: { [ids.Part!]: text } });
const times: { cell: number; event: number }[] = [];
for (let round = 0; round < 12; round++) {
  const text = `Changed ${round}`;
  const startedAt = performance.now();
  // Both waits share one start, so both times include the request for the change; what the page
  // adds is the difference.
  const since = async (seen: Promise<unknown>) => {
    await seen;
    return performance.now() - startedAt;
  };
  // Both waits begin before the change is made, or a fast event could be missed. The text differs
  // in each round, so the one before can't satisfy the check.
  const cell = since(page.waitForFunction(`document.querySelector('table').innerText.includes('${text}')`));
  const event = since(events.next('table_updated', ({ fieldValues }) => fieldValues?.[ids.Part!] === text));
  await change(rowIds[1]!, text);
  times.push({ cell: await cell, event: await event });
  // Lets the page settle, so that work left over from this round doesn't slow the next.
  await page.waitForTimeout(300);
}
report(
  'from an agent’s change to the changed cell, beside the live event',
  median(times.map(({ cell }) => cell)),
  median(times.map(({ event }) => event)),
  'ms',
);

let requests = 0;
// Counts what the page itself asks for from here on; a page that loaded anew after each change
// would reach at least 100.
page.on('request', request => {
  if (request.url().includes('/api/')) requests++;
});
for (const id of rowIds.slice(0, CHANGES)) {
  await change(id, 'Changed by an agent');
  await page.waitForTimeout(PACE_MS);
}
// Requests that the page puts off for a moment still count.
await page.waitForTimeout(1000);
report(`requests while an agent changes ${CHANGES} rows, beside the changes`, requests, CHANGES, '');

const loadingAt = performance.now();
// The string runs inside the page and jumps near the end again and again, which makes the table
// load more. `ariaRowCount` is text that is compared as a number; the scrolling is over once it
// exceeds 10,000.
await scroll(
  page,
  '.grid-box',
  `box.scrollTop = box.scrollHeight - box.clientHeight - 100;
  isOver = box.querySelector('table').ariaRowCount > ${ROWS};`,
);
console.log(`${ROWS} rows loaded by scrolling: ${Math.round(performance.now() - loadingAt)} ms`);

const bare = await page.context().newPage();
// Ten cells a row, like the ten columns of the real table; 10,000 rows of 34 px make it 340,000 px
// high. The browser closes the open `td` tags itself.
await bare.setContent(`<div class="grid-box" style="height: 100vh; overflow: auto">
  <table>${'<tr style="height: 34px">'.concat('<td>Part 1000'.repeat(10)).repeat(ROWS)}</table></div>`);
const plain = await countFrames(bare, () => scrollThrough(bare, '.grid-box'));
const ours = await countFrames(page, () => scrollThrough(page, '.grid-box'));
reportFrames(`frames while ${ROWS} rows scroll, beside a plain table`, ours, plain);
// Shows how many rows the page really holds in its document, beside the 10,000 of the table.
console.log(`rows in the page: ${await page.getByRole('row').count()}`);
process.exit();
