/*
 * Finds what happens to fields between two releases and which of it would harm values that rows
 * already hold. Each pair of old and new field gives one change, and issues only if some row has a
 * value there. Only tables with the same key in both releases are looked at; `compareStructure`
 * deals with tables that come or go.
 */
import type { ShellDefinition, ShellField, UpgradeIssue } from '../../records/twinShell.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { blocking, changeOf, differences, type Findings, type Pair } from './difference.ts';
import { optionsOf, textOf } from './textOf.ts';

/** Compares the fields of the tables that both releases have. */
export function compareFields(
  current: ShellDefinition,
  next: ShellDefinition,
  projection: TwinProjection,
): Findings {
  const before = new Map(current.tables?.map(table => [table.key, table]));
  const compared = (next.tables ?? []).flatMap(({ key: tableKey, fields }) => {
    const old = before.get(tableKey);
    if (!old) return [];
    return differences(old.fields, fields).map(pair => {
      const values = valuesOf(projection, tableKey, pair.key);
      return { change: changeOf('field', pair, { tableKey }), issues: lost(pair, values, tableKey) };
    });
  });
  return {
    changes: compared.map(({ change }) => change),
    issues: compared.flatMap(({ issues }) => issues),
  };
}

/** Deleted rows count: they can still be read. */
function valuesOf({ entities }: TwinProjection, tableKey: string, field: string): unknown[] {
  // A field that is null counts as empty, so it doesn't stand in the way of a change.
  return Object.values(entities)
    .filter(
      row => row.tableKey === tableKey && Object.hasOwn(row.values, field) && row.values[field] !== null,
    )
    .map(({ values }) => values[field]);
}

/** In which ways values would lose their meaning. */
function lost({ key, before, after }: Pair<ShellField>, values: unknown[], tableKey: string): UpgradeIssue[] {
  // A field that is new, or that no row has filled, can change freely.
  if (!before || values.length === 0) return [];
  const issue = (code: string, rows = values.length) => blocking(code, { tableKey, key, rows });
  // Returns at once, as the comparisons below need the new field.
  if (!after) return [issue('FIELD_WITH_HISTORY_REMOVED')];
  const issues: UpgradeIssue[] = [];
  if (before.type !== after.type) issues.push(issue('FIELD_TYPE_CHANGED'));
  // The type may be the same and the values still point into the wrong table.
  if (before.type === 'relation' && before.refTableKey !== after.refTableKey)
    issues.push(issue('RELATION_TARGET_CHANGED'));
  if (before.type === 'select' && after.type === 'select') {
    const options = optionsOf(after);
    // Only the values that no longer have an option are counted: if 2 of 3 rows hold such a value,
    // the issue says 2 rows, where the other issues would say 3.
    const unknown = values.filter(value => !options.includes(textOf(value)));
    if (unknown.length > 0) issues.push(issue('SELECT_VALUE_INCOMPATIBLE', unknown.length));
  }
  return issues;
}
