/*
 * Checks what storage and services do with cards that lie on disk twice, as a JSON record and as a
 * Markdown file. The tests write real files below the configured folders, change one half of a
 * pair directly, and then look at what reading, updating, importing or deleting makes of it. Both
 * card folders are emptied before each test, but the database and the category file live on
 * through the run, so a test that depends on those sets them up itself.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from '../../config.ts';
import { initDb, queryRun } from '../../models/db.ts';
import { createJob } from '../../models/job.ts';
import { createStep, getStep } from '../../models/jobSteps.ts';
import type { Plandeck, PlandeckStep } from '../../shared/records/plandecks.ts';
import { toPlandeckMd } from '../../shared/rules/plandeckMarkdown/index.ts';
import {
  addCategory,
  createPlandeck,
  deleteCategory,
  getCategoryOrder,
  getPlandeck,
  getPlandeckMd,
  listCategories,
  listPlandecks,
  migrateAgentPrefixes,
  PLANDECKS_DIR,
  PLANDECKS_MD_DIR,
  recoverCutTexts,
  renameCategory,
  setCategoryOrder,
} from '../../storage/plandecks/index.ts';
import { deletePlandeck, importPlandeck, updatePlandeck, updatePlandeckMd } from './index.ts';

beforeAll(() => initDb());
beforeEach(() => {
  for (const folder of [PLANDECKS_DIR, PLANDECKS_MD_DIR]) {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder);
  }
});

const categoryFile = join(CONFIG_DIR, 'plandeck-categories.json');
const md = (id: string) => join(PLANDECKS_MD_DIR, `${id}.md`);
const json = (id: string) => join(PLANDECKS_DIR, `${id}.json`);
/**
 * Only the Markdown half is rewritten, so the record still holds the old values and the next read
 * has to notice the difference.
 */
const edit = (id: string, change: (text: string) => string) =>
  writeFileSync(md(id), change(readFileSync(md(id), 'utf8')));
const workflow = [{ index: 1, name: 'Ask', description: '' }];
const create = (fields: Partial<Plandeck> = {}) =>
  createPlandeck({ id: 'PD-001', name: 'Report', agent: 'agent-001', tags: ['a'], workflow, ...fields });

test('an edit of the Markdown is there at the next look, and its file stays as it was written', () => {
  // The given day and count are expected to lose, 2000-01-01 to today and 7 to 0, while owner has
  // to survive.
  create({ createdAt: '2000-01-01', taskCount: 7, owner: 'Ada' } as Partial<Plandeck>);
  edit('PD-001', text => text.replace('name: Report', 'name: Weekly').replace(/category: .*\n/, ''));
  // Taken before the first read, so that the last line proves that looking at the card has not
  // rewritten the file.
  const edited = readFileSync(md('PD-001'), 'utf8');
  expect(listPlandecks()).toMatchObject([{ id: 'PD-001', name: 'Weekly', category: 'general' }]);
  const today = new Date().toISOString().slice(0, 10);
  expect(getPlandeck('PD-001')).toMatchObject({ createdAt: today, taskCount: 0, owner: 'Ada' });
  expect(getPlandeckMd('PD-001')).toBe(edited);
});

test.each([
  ['an update', () => updatePlandeck('PD-001', { tags: ['new'] })],
  ['a renamed category', () => renameCategory('Old', 'New')],
  ['the removal of prefixes', () => migrateAgentPrefixes()],
])('%s keeps what was edited in the Markdown meanwhile', (_, change) => {
  writeFileSync(categoryFile, '["Old"]');
  // Gives the cases something to write: a category to rename and a prefix to take off the agent.
  create({ category: 'Old', agent: 'CrewAI:agent-001' });
  edit('PD-001', text => text.replace('name: Report', 'name: Weekly'));
  change();
  expect(getPlandeck('PD-001')!.name).toBe('Weekly');
  expect(getPlandeckMd('PD-001')).toContain('name: Weekly');
});

test('what no field holds stays through every change and import, and tags are a list', () => {
  const important = '## Important\n\nNever send the letter on a Sunday\n';
  create({ tags: 'a, b' as unknown as string[] });
  expect(getPlandeck('PD-001')!.tags).toEqual(['a', 'b']);
  edit('PD-001', text => text.replace('## Resource', `${important}\n## Resource`));
  updatePlandeck('PD-001', { name: 'Letter', tags: 'c,d' as unknown as string[] });
  const changed = getPlandeckMd('PD-001')!;
  // Both places that show the name have to follow it, and the section that no field holds keeps
  // its text right below the title.
  expect(changed).toContain(`tags: c, d\n---\n\n# Letter\n\n\n\n${important}`);
  const imported = importPlandeck(changed.replace('id: PD-001\n', ''));
  // The pattern meets the closing fence first, as no line break stands before the opening one. The
  // replacement puts the match back, so the new id is expected as the last line of the front
  // matter and the rest unchanged.
  expect(getPlandeckMd(imported.id)).toBe(
    changed.replace('id: PD-001\n', '').replace(/\n---/, `\nid: ${imported.id}$&`),
  );
});

test('lists the latest change first, though records only tell the day', () => {
  for (const id of ['PD-001', 'PD-002', 'PD-003']) create({ id });
  // All three records carry the same day, so only the times of the files can tell them apart.
  // Setting them a minute back makes the update of PD-002 the latest beyond doubt.
  const long = new Date(Date.now() - 60_000);
  for (const id of ['PD-001', 'PD-002', 'PD-003']) utimesSync(json(id), long, long);
  updatePlandeck('PD-002', { name: 'New' });
  expect(listPlandecks()[0]).toMatchObject({ id: 'PD-002' });
});

test('a card survives an emptied Markdown file, and gets a missing one back', () => {
  create();
  writeFileSync(md('PD-001'), '');
  // An empty file without a record must not count as a card, so the list below has one entry and
  // not two.
  writeFileSync(md('PD-002'), '');
  expect(listPlandecks()).toMatchObject([{ name: 'Report', workflow }]);
  rmSync(md('PD-001'));
  expect(getPlandeckMd('PD-001')).toContain('name: Report');
});

test('a record from before the pairing only gains the hash', () => {
  const old = { id: 'PD-001', name: 'Old', updatedAt: '2020-01-01' };
  writeFileSync(json('PD-001'), JSON.stringify(old));
  writeFileSync(md('PD-001'), toPlandeckMd(old));
  // Record and Markdown agree here, so updatedAt has to stay at 2020-01-01; the hash is 64 hex
  // digits, as SHA-256 gives.
  expect(getPlandeck('PD-001')).toEqual({ ...old, mdHash: expect.stringMatching(/^[0-9a-f]{64}$/) });
});

test('what an earlier version has not read of a Markdown file comes into its record, and nothing else', () => {
  const [ask, write] = ['Ask', 'Write'].map((name, at) => {
    const rest = { description: '', tool: 'mail', input: '-', output: '-', checkpoint: '-' };
    // The action has an indented list item and a line that looks like a heading, both of which a
    // reader of Markdown could take for structure of the card itself.
    return { index: at + 1, name, action: 'First:\n  - call\n## Rules\nBe kind', ...rest };
  }) as [PlandeckStep, PlandeckStep];
  create({ workflow: [ask, write] });
  // This card's record is whole, so the recovery has to leave its file the same to the last
  // character.
  create({ id: 'PD-002', workflow: [{ ...ask, action: '  code\nmore', description: 'By hand' }] });
  const [record, other] = ['PD-001', 'PD-002'].map(id => readFileSync(json(id), 'utf8'));
  // The shortened record lacks the indent, all from the heading on, the tool and the whole second
  // step; the Markdown still has them.
  const cut = { ...ask, action: 'First:\n- call', tool: '' };
  writeFileSync(json('PD-001'), JSON.stringify({ ...JSON.parse(record!), workflow: [cut] }));
  recoverCutTexts();
  expect(getPlandeck('PD-001')!.workflow).toEqual([ask, write]);
  expect(readFileSync(json('PD-002'), 'utf8')).toBe(other);
});

test('what somebody has written anew since an earlier version had cut it off stays beside all that comes back', () => {
  const [ask, write] = ['Ask', 'Write'].map((name, at) => {
    const rest = { description: '', tool: 'mail', input: 'a name', output: 'a letter', checkpoint: '-' };
    return { index: at + 1, name, action: 'First:\n## Rules\nBe kind', ...rest };
  }) as [PlandeckStep, PlandeckStep];
  const card = create({ workflow: [ask, write] });
  edit('PD-001', text => text.replace('First:\n', 'First:\n- **Output**: a note\n'));
  // The hash is that of the edited file, so the record looks as if it had already taken in this
  // Markdown, and the recovery can't count on a mismatch.
  const mdHash = createHash('sha256').update(getPlandeckMd('PD-001')!).digest('hex');
  const workflow = [{ ...ask, action: 'First:', tool: '', input: '', output: 'a note', checkpoint: '' }];
  writeFileSync(json('PD-001'), JSON.stringify({ ...card, mdHash, workflow }));
  recoverCutTexts();
  // The tool and the input come back from the Markdown, but the output stays the newer "a note"
  // instead of "a letter".
  expect(getPlandeck('PD-001')!.workflow).toMatchObject([
    { action: 'First:', tool: 'mail', input: 'a name', output: 'a note' },
    write,
  ]);
});

test('a step that an earlier version has deleted from a card alone, and not from its Markdown, stays deleted', () => {
  const steps = ['Ask', 'Write', 'Send'].map((name, at) => ({
    index: at + 1,
    name,
    description: '',
    action: 'Once:\n## Rules',
  }));
  const card = create({ workflow: steps });
  const workflow = steps.slice(0, 2);
  // The two steps left in the record have their full action, whereas in the tests above the first
  // step is cut short as well; only there does a missing step come back.
  writeFileSync(json('PD-001'), JSON.stringify({ ...card, workflow }));
  recoverCutTexts();
  expect(getPlandeck('PD-001')!.workflow).toEqual(workflow);
});

test('Markdown that somebody drops into the folder becomes a card, and damaged files bother nobody', () => {
  // The name of the file wins over the id inside it: the card is expected as Mine, not as PD-009.
  writeFileSync(md('Mine'), '---\nid: PD-009\n---\n# Mine');
  writeFileSync(json('PD-001'), '{"id"');
  writeFileSync(json('a..b'), '{}');
  expect(listPlandecks()).toMatchObject([{ id: 'Mine', name: 'Mine' }]);
  expect(getPlandeck('PD-001')).toBeNull();
  // Reading gives null for the damaged record, but an update must fail with the parser's message,
  // or it would write over a file that somebody may still repair.
  expect(() => updatePlandeck('PD-001', {})).toThrow('JSON');
  expect(() => getPlandeck('../config/app')).toThrow('Invalid ID: path traversal detected');
});

test('imports a card under its own id or the next free one', () => {
  const text = (front: string) => `---\n${front}\n---\n## Workflow\n1. Ask`;
  // PD-x has no number to count on from, so the next free id follows PD-007 and is PD-008.
  for (const id of ['PD-007', 'PD-x']) create({ id });
  expect(importPlandeck(text('name: New')).id).toBe('PD-008');
  expect(getPlandeckMd('PD-008')).toContain('id: PD-008');
  expect(() => importPlandeck(text('id: PD-007\nname: New'))).toThrow('ID 为 "PD-007" 的 Plandeck 已存在');
  importPlandeck(text('id: PD-007\nname: New'), { replace: true });
  // Replacing is no merge: the tag of the old card is gone, as the new text names none.
  expect(getPlandeck('PD-007')).toMatchObject({ name: 'New', tags: [] });
  // Gaps are reported together, and the step is called by the number in its heading, 4, though it
  // is the only one.
  expect(() => importPlandeck('## Workflow\n### Step 4:')).toThrow(
    '导入失败：缺少卡片名称（name）；第 4 个执行步骤缺少名称',
  );
});

test('steps of jobs follow their card and keep it from being deleted or replaced', () => {
  create();
  // Each call makes a job of its own, so three steps lie in three jobs, two of which share a
  // title. The refusal therefore counts 3 steps but names One and Two once each.
  const step = (title: string) =>
    createStep({ jobId: createJob({ title }).id, title: 'S', plandeckId: 'PD-001' });
  const { id } = step('One');
  step('Two');
  step('Two');
  updatePlandeckMd('PD-001', '# New\nBetter\n## Workflow\n1. Ask');
  expect(getStep(id)).toMatchObject({ title: 'New', description: 'Better', agent: '' });
  const refusal =
    '无法删除该 Plandeck：它已被 3 个工作步骤引用（涉及工作：One、Two）。请先解绑相关工作步骤。';
  expect(() => deletePlandeck('PD-001')).toThrow(refusal);
  expect(() => importPlandeck(getPlandeckMd('PD-001')!.replace('# N', 'id: PD-001\n# N'), { replace: true }));
  // With the steps gone nothing refers to the card any more, and the deletion goes through.
  queryRun('DELETE FROM job_steps');
  deletePlandeck('PD-001');
  expect([existsSync(md('PD-001')), existsSync(json('PD-001'))]).toEqual([false, false]);
});

test('categories keep their order, and older files are read', () => {
  writeFileSync(categoryFile, '["One", "Two"]');
  setCategoryOrder(['Two', 'One']);
  create({ category: 'Two' });
  // Names are trimmed and compared without regard to case, so this is the existing One; for the
  // same reason Two can't become two further down.
  expect(() => addCategory(' one ')).toThrow('Category "one" already exists');
  expect(() => deleteCategory('Two')).toThrow('Plandecks are still using it');
  expect(() => renameCategory('Two', 'two')).toThrow('Category "two" already exists');
  renameCategory('Two', 'Three');
  deleteCategory('One');
  expect([listCategories(), getCategoryOrder()]).toEqual([['Three'], ['Three']]);
  expect(getPlandeck('PD-001')!.category).toBe('Three');
  // The changes above may leave just one file for categories in the folder, with no second or
  // temporary one beside it.
  expect(readdirSync(CONFIG_DIR).filter(name => name.startsWith('plandeck'))).toHaveLength(1);
});
