/*
 * Tests previews between releases built from short field lists, with one table unless a case
 * replaces it. `field` and `release` fill in defaults, `worked` builds the rows that the upgrade
 * has to respect, and `codes` reduces a preview to its issue codes with their row counts.
 */
import { expect, test } from 'vitest';
import type { ShellDefinition, ShellField } from '../../records/twinShell.ts';
import type { TwinProjection, TwinRow } from '../../records/twins.ts';
import { createProjection, createShellRelease, previewShellUpgrade } from '../index.ts';

const field = (key: string, of: Partial<ShellField> = {}): ShellField => ({
  ...{ key, name: key, type: 'text', options: null, refTableKey: null, required: false },
  ...of,
});

/**
 * `definition` is spread last, so `tables` in it replaces the default table, while `migrations` is
 * added beside it.
 */
const release = (fields: ShellField[], definition: ShellDefinition = {}, version = '1.0.0') =>
  createShellRelease({
    shellId: 'local:b1',
    version,
    definition: {
      tables: [{ key: 'orders', businessKey: 'b', name: 'Orders', icon: null, fields }],
      ...definition,
    },
  });

/** A team that has worked with one table. */
function worked(...rows: (TwinRow['values'] | null)[]): TwinProjection {
  // The position gives the key, so the first row is 'orders:r0'. Null makes a deleted row, which
  // still takes up a number.
  const entries = rows.map((values, at) => {
    const [tableKey, rowKey] = ['orders', `r${at}`];
    return [
      `orders:r${at}`,
      { key: `orders:r${at}`, tableKey, rowKey, version: 2, deleted: !values, values: values ?? {} },
    ];
  });
  return { ...createProjection(), entities: Object.fromEntries(entries) };
}

const codes = (...upgrade: Parameters<typeof previewShellUpgrade>) =>
  previewShellUpgrade(...upgrade).issues.map(({ code, rows }) => [code, rows]);

test('tells what changes, in the order of the structure', () => {
  // Field a is renamed, b goes and c comes. The new list has c first, yet its change is expected
  // last, since old keys lead.
  const [before, after] = [
    release([field('a'), field('b')]),
    release([field('c'), field('a', { name: 'A' })]),
  ];
  const { changes, compatible } = previewShellUpgrade(before, after);
  expect(changes.map(({ type, objectType, key }) => [type, objectType, key])).toEqual([
    ['changed', 'table', 'orders'],
    ['changed', 'field', 'a'],
    ['removed', 'field', 'b'],
    ['added', 'field', 'c'],
  ]);
  expect(compatible).toBe(true);
  expect(previewShellUpgrade(before, before)).toMatchObject({ changes: [], issues: [], migrations: [] });
});

test('keeps what the team has worked with', () => {
  const select = (...options: string[]) => field('f', { type: 'select', options });
  const [one, other] = [release([select('x', 'y')]), release([select('x')])];
  // Two of the three rows hold 'y', which the new options lack, hence the count of 2.
  expect(codes(one, other, worked({ f: 'y' }, { f: 'y' }, { f: 'x' }))).toEqual([
    ['SELECT_VALUE_INCOMPATIBLE', 2],
  ]);
  // A removed field raises no issue where its only value is null, but does where a row holds 'x'.
  expect(codes(one, release([]), worked({ f: null }))).toEqual([]);
  expect(codes(one, release([]), worked({ f: 'x' }))).toEqual([['FIELD_WITH_HISTORY_REMOVED', 1]]);
  // The only row is deleted, yet it is enough to give the table a history. This issue has no row
  // count.
  expect(codes(one, release([], { tables: [] }), worked(null))).toEqual([
    ['TABLE_WITH_HISTORY_REMOVED', undefined],
  ]);
  const relation = release([field('f', { type: 'relation', refTableKey: 'orders' })]);
  // One row raises two issues: the field turns from relation to text, and its target table changes
  // from 'orders' to null.
  expect(codes(relation, release([field('f')]), worked({ f: 'orders:r0' }))).toEqual([
    ['FIELD_TYPE_CHANGED', 1],
    ['RELATION_TARGET_CHANGED', 1],
  ]);
  const foreign = createShellRelease({ shellId: 'other', version: '1.0.0', definition: {} });
  expect(() => previewShellUpgrade(one, foreign)).toThrow('SHELL_LINE_MISMATCH');
});

test('plans how rows get their values in new fields', () => {
  const rule = { op: 'copy_field', tableKey: 'orders', fromFieldKey: 'old', toFieldKey: 'new' };
  // `from` can limit the migration to one release; left empty, it applies to all. The cast lets
  // incomplete rules past the type check.
  const upgrade = (to: Partial<ShellField>, rules: object[], projection: TwinProjection, from = {}) =>
    previewShellUpgrade(
      release([field('old')]),
      release([field('old'), field('new', to)], { migrations: [{ ...from, rules: rules as never }] }),
      projection,
    );
  // For a number field, r0 converts and r1 doesn't; r2 has no old value, r3 already has a new one
  // and r4 is deleted.
  const rows = worked({ old: ' 12.5 ' }, { old: 'abc' }, {}, { old: '3', new: 4 }, null);
  const { migrations, issues } = upgrade({ type: 'number' }, [rule], rows);
  expect(migrations).toEqual([{ ...rule, rows: [{ rowKey: 'r0', baseVersion: 2, values: { new: 12.5 } }] }]);
  expect(issues).toMatchObject([{ code: 'MIGRATION_VALUE_INCOMPATIBLE', targetType: 'number', rows: 1 }]);
  // Any text fits the default text field, so r0 and r1 move, and overwriting lets r3 in as the
  // third.
  expect(upgrade({}, [{ ...rule, overwrite: true }], rows).migrations[0]!.rows).toHaveLength(3);
  // The current release is 1.0.0, so a migration from 1.0.1 is passed over without an issue.
  expect(upgrade({}, [rule], rows, { fromVersion: '1.0.1' }).migrations).toEqual([]);
  expect(upgrade({}, [{ tableKey: 'orders' }, { ...rule, toFieldKey: 'x' }], rows).issues).toMatchObject([
    { code: 'UNSUPPORTED_MIGRATION', operation: null },
    { code: 'INVALID_MIGRATION_TARGET', key: 'x' },
  ]);
  const relation = { type: 'relation', refTableKey: 'orders' } as const;
  const related = worked(
    { old: 'orders:r1' },
    null,
    { old: 'bills:r1' },
    { old: 'a:b:c' },
    { old: 'orders:r0' },
  );
  // r0 points to the deleted r1, r2 to another table, and r3 has a colon too many. Only r4 names a
  // row that is there.
  expect(upgrade(relation, [rule], related).migrations[0]!.rows).toMatchObject([{ rowKey: 'r4' }]);
});
