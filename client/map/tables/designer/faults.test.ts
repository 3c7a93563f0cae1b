// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { translate as t } from '../../../shared/i18n.ts';
import { type FieldDraft, newField, newState } from './draft.ts';
import { faultOf } from './faults.ts';

const fieldOf = (change: Partial<FieldDraft>) => ({ ...newField(), ...change });
const statesOf = (...values: string[]) => values.map(value => ({ ...newState(), value }));
/**
 * Builds the expected text from the same translation keys, so the test doesn't depend on wording.
 */
const missing = (what: string) => t('table.fieldRequired', { name: t(`table.${what}`) });

test('what the backend would refuse in the design of a table is told before it is sent', () => {
  // A blank field without an id doesn't count, so the table has no fields; with an id it counts
  // and lacks a name. Names are compared trimmed, which makes `a` and `a ` doubles, but empty
  // states are never doubles.
  const cases: [Partial<FieldDraft>, string][] = [
    [{ name: ' ' }, missing('fields')],
    [{ name: '', id: 'stored' }, missing('fieldName')],
    [{ name: 'Of', type: 'relation' }, t('table.targetMissing', { field: 'Of' })],
    [{ name: 'At', type: 'select', options: statesOf(' ') }, t('table.statesMissing', { field: 'At' })],
    [{ name: 'At', type: 'select', options: statesOf('a', 'a ') }, t('table.stateTwice', { field: 'At' })],
    [{ name: 'At', type: 'select', options: statesOf('a', '', '') }, ''],
  ];
  for (const [field, fault] of cases) expect(faultOf({ name: 'T', fields: [fieldOf(field)] })).toBe(fault);
  // The table's name is checked first, so the missing fields aren't reported here.
  expect(faultOf({ name: '', fields: [] })).toBe(missing('tableName'));
});
