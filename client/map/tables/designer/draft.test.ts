/*
 * Checks how a user's unsaved design of a table is merged with what others have saved meanwhile.
 * Each test builds a draft as it was opened, a changed clone of it and a newer draft, then lets
 * `takeOver` combine the three. The first test also sends the result through `specOf`, so it
 * covers what would be saved.
 */
import { expect, test } from 'vitest';
import type { BusinessTable, TableField } from '../../../../server/shared/records/tables.ts';
import { draftOf, newField, newState, specOf, takeOver } from './draft.ts';

const field = (id: string, states?: string[], change: Partial<TableField> = {}) => ({
  id,
  name: id,
  type: states ? 'select' : 'text',
  options: states?.map(value => ({ value })) ?? null,
  ref_table_id: null,
  required: false,
  ...change,
});
const table = (...fields: object[]) => ({ name: 'Topics', fields }) as BusinessTable;

test('what others have changed in a table meanwhile survives the save of its design', () => {
  const before = draftOf(table(field('title'), field('state', ['new', 'old', 'done']), field('gone')));
  // A deep copy, as changes to shared objects would alter `before` too and no longer count as the
  // user's.
  const mine = structuredClone(before);
  mine.name = 'Ideas';
  const [title, state] = mine.fields;
  title!.name = 'Headline';
  // Key and `stored` stay, so the state is still matched with `new`, and the trimmed name ends up
  // in `renamedOptions`.
  state!.options[0]!.value = ' fresh ';
  state!.options.push({ ...newState(), value: 'mine' });
  mine.fields.push({ ...newField(), name: 'also mine' });

  const now = draftOf(
    table(
      field('title', undefined, { name: 'Theirs', required: true }),
      field('state', ['new', 'done', 'theirs']),
      field('added'),
    ),
  );
  // `old` and `gone` are missing from the newer draft and go, while `theirs` is put right after
  // `done`, its nearest predecessor there.
  const { name, fields } = takeOver(mine, before, now);
  expect(name).toBe('Ideas');
  expect(fields.map(specOf)).toEqual([
    { id: 'title', name: 'Headline', type: 'text', required: true },
    {
      id: 'state',
      name: 'state',
      type: 'select',
      required: false,
      options: [{ value: 'fresh' }, { value: 'done' }, { value: 'theirs' }, { value: 'mine' }],
      renamedOptions: { new: 'fresh' },
    },
    { id: 'added', name: 'added', type: 'text', required: false },
    { name: 'also mine', type: 'text', required: false },
  ]);
});

test('the order in which others have put the states stays, unless the user has changed it', () => {
  const statesOf = ({ fields }: ReturnType<typeof draftOf>) => fields[0]!.options.map(({ value }) => value);
  const before = draftOf(table(field('state', ['new', 'work', 'done'])));
  const now = draftOf(table(field('state', ['first', 'work', 'new', 'review', 'done'])));
  const mine = structuredClone(before);
  const states = mine.fields[0]!.options;
  states[1]!.meaning = 'Somebody is at it';
  states.push({ ...newState(), value: 'mine' });
  expect(statesOf(takeOver(mine, before, now))).toEqual(['first', 'work', 'new', 'review', 'done', 'mine']);
  // Moves `done` to the front. Now the user's order of the shared states holds, and only `first`
  // and `review` are placed by their neighbours.
  states.unshift(...states.splice(2, 1));
  expect(statesOf(takeOver(mine, before, now))).toEqual(['first', 'done', 'new', 'review', 'work', 'mine']);
});
