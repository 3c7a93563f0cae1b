/*
 * Drives the card and category routes over HTTP and compares status and answer together, as the
 * pair that `call` returns. The tests share one backend with its data directory and event stream,
 * so their order matters: the first ends with no card left, the second removes the card it made,
 * the refusals rely on PD-1 being absent, and the last can then create PD-001 again. Some checks
 * go past the answers, to the events sent and to the Markdown file on disk.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';

let backend: TestBackend;
let events: LiveEvents;
beforeAll(async () => {
  backend = await startBackend();
  events = await backend.events();
});
// The optional calls cope with a start that failed and left one or both unset; a TypeError here
// would otherwise be reported on top of the real cause.
afterAll(async () => {
  events?.close();
  await backend?.[Symbol.asyncDispose]();
});

async function call(method: string, path: string, body?: object): Promise<[status: number, answer: any]> {
  const response = await backend.request(`/api/${path}`, { method, body });
  return [response.status, await response.json()];
}

/**
 * The agent carries the `CrewAI:` prefix on purpose: the stored card must name it without.
 */
const card = { id: 'PD-001', name: 'Report', agent: 'CrewAI:agent-101-gongzuo', category: 'Old' };
/**
 * Has the id of `card` under another name, so an import first collides and, once it replaces the
 * card, shows that in the name.
 */
const markdown = '---\nid: PD-001\nname: Weekly\n---\n\n## Workflow\n1. Ask';

test('a card is created, edited in both forms, imported again and deleted', async () => {
  const [, { plandeck }] = await call('POST', 'plandecks', card);
  expect(plandeck).toMatchObject({ ...card, agent: 'agent-101-gongzuo', version: 'v1.0', taskCount: 0 });
  expect(await call('GET', 'plandecks/PD-001')).toEqual([200, plandeck]);

  const [, text] = await call('GET', 'plandecks/PD-001/md');
  expect(text).toMatchObject({ id: 'PD-001', markdown: expect.stringContaining('# Report') });
  // Relies on the generated Markdown having this heading; without it the replacement would change
  // nothing and no step `Ask` would be parsed.
  const edited = text.markdown.replace('## Execution Workflow', '## Execution Workflow\n1. Ask');
  expect(await call('PUT', 'plandecks/PD-001/md', { markdown: edited })).toMatchObject([
    200,
    { success: true, plandeck: { workflow: [{ name: 'Ask' }] } },
  ]);
  // The text comes back exactly as it was sent, not generated anew from the parsed card.
  expect(await call('GET', 'plandecks/PD-001/md')).toEqual([200, { id: 'PD-001', markdown: edited }]);
  // Name and agent aren't in the body and must survive, as a change touches just the fields it
  // brings.
  expect(await call('PUT', 'plandecks/PD-001', { tags: ['a'] })).toMatchObject([
    200,
    { plandeck: { name: 'Report', agent: 'agent-101-gongzuo', tags: ['a'] } },
  ]);

  expect(await call('POST', 'plandecks/import', { markdown })).toEqual([
    409,
    { code: 'ID_EXISTS', error: 'ID 为 "PD-001" 的 Plandeck 已存在', existingId: 'PD-001' },
  ]);
  expect(await call('POST', 'plandecks/import', { markdown, replace: true })).toMatchObject([
    200,
    { success: true, existed: false, plandeck: { id: 'PD-001', name: 'Weekly' } },
  ]);
  expect(await call('DELETE', 'plandecks/PD-001')).toEqual([200, { success: true }]);
  expect(await call('GET', 'plandecks')).toEqual([200, { plandecks: [] }]);

  // Events travel on another connection than the answers, so the last one is awaited before the
  // whole list is compared. Both forms of editing send `plandeck_updated`, the replacing import
  // sends `plandeck_created`, and a deletion carries no name.
  await events.next('plandeck_deleted');
  const told = events.all.filter(({ event }) => event.startsWith('plandeck_'));
  expect(told.map(({ event, data }) => [event, data.id, data.name])).toEqual([
    ['plandeck_created', 'PD-001', 'Report'],
    ['plandeck_updated', 'PD-001', 'Report'],
    ['plandeck_updated', 'PD-001', 'Report'],
    ['plandeck_created', 'PD-001', 'Weekly'],
    ['plandeck_deleted', 'PD-001', undefined],
  ]);
});

test('categories are added, arranged, renamed with their cards, and deleted once nothing uses them', async () => {
  await call('POST', 'plandecks', card);
  expect(await call('POST', 'plandeck/categories', { name: ' Old ' })).toEqual([
    200,
    { success: true, category: 'Old' },
  ]);
  await call('POST', 'plandeck/categories/order', { order: ['Old'] });
  // The new name contains a slash, which later paths must write as `%2F` to keep it within one
  // path segment.
  expect(await call('PATCH', 'plandeck/categories/Old', { newName: 'A/B' })).toEqual([
    200,
    { success: true, category: 'A/B' },
  ]);
  expect(await call('GET', 'plandeck/categories')).toEqual([200, { categories: ['A/B'], order: ['A/B'] }]);
  // Refused because the card moved along with the rename and still uses `A/B`. With the card gone,
  // the same request succeeds.
  const [status] = await call('DELETE', 'plandeck/categories/A%2FB');
  await call('DELETE', 'plandecks/PD-001');
  expect([status, await call('DELETE', 'plandeck/categories/A%2FB')]).toEqual([
    400,
    [200, { success: true }],
  ]);
});

// The same kind of bad id gives 500 on a read but 400 on a write, because only the writing routes
// pass through `change`, which turns plain errors into refusals.
test.each([
  ['GET', 'plandecks/PD-404', undefined, 404, 'Plandeck not found'],
  ['GET', 'plandecks/PD-404/md', undefined, 404, 'Plandeck not found'],
  ['GET', 'plandecks/a..b', undefined, 500, 'Invalid ID: path traversal detected'],
  ['PUT', 'plandecks/..%2Fx', { name: 'X' }, 400, 'Invalid ID: path traversal detected'],
  ['POST', 'plandecks', { id: 'PD-1' }, 400, 'id and name required'],
  [
    'POST',
    'plandecks',
    { id: 'PD-1', name: 'X' },
    400,
    'agent is required - Plandeck must bind to exactly one agent',
  ],
  ['POST', 'plandecks', { ...card, agent: 'crewai:nobody' }, 400, "Agent 'crewai:nobody' does not exist"],
  ['POST', 'plandecks', { ...card, workflow: 'Ask' }, 400, '"workflow" must be a list of objects'],
  [
    'PUT',
    'plandecks/PD-1',
    { agent: '' },
    400,
    'agent is required - Plandeck must bind to exactly one agent',
  ],
  ['PUT', 'plandecks/PD-1', { name: 'X' }, 400, 'Plandeck PD-1 not found'],
  ['PUT', 'plandecks/PD-1/md', {}, 400, 'markdown field required'],
  ['DELETE', 'plandecks/PD-1', undefined, 400, 'Plandeck PD-1 not found'],
  ['POST', 'plandeck/categories/order', { order: 'A' }, 400, 'order must be an array'],
  ['PATCH', 'plandeck/categories/A', {}, 400, 'newName required'],
])('%s %s with %j is refused', async (method, path, body, status, error) => {
  expect(await call(method, path, body)).toEqual([status, { error }]);
});

test('an agent’s change and an edit of the Markdown file meanwhile are both there', async () => {
  await call('POST', 'plandecks', card);
  const file = join(backend.dataDir, 'plandecks-md', 'PD-001.md');
  // Edits the file behind the backend's back. The next update has to take in the file before it
  // merges its own field, or the name `Mine` would be lost.
  writeFileSync(file, readFileSync(file, 'utf8').replace('name: Report', 'name: Mine'));
  await call('PUT', 'plandecks/PD-001', { description: 'From the agent' });
  const both = { name: 'Mine', description: 'From the agent' };
  expect(await call('GET', 'plandecks/PD-001')).toMatchObject([200, both]);
  expect(readFileSync(file, 'utf8')).toMatch(/name: Mine[\s\S]*From the agent/);
});
