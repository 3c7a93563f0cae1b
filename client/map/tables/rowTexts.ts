import type { BusinessTable, TableField, TableRow } from '../../../server/shared/records/tables.ts';
import { titleField } from '../../../server/shared/rules/tables/rowTitles.ts';
import { findState, stateField } from '../../../server/shared/rules/tables/tableStates.ts';
import { translate as t } from '../../shared/i18n.ts';

const MAX_FACTS = 3;

export function titleOf({ values }: TableRow, table: Pick<BusinessTable, 'fields'>): string {
  const field = titleField(table);
  return String((field && values[field.id]) ?? '') || t('table.unnamed');
}

/** The fields whose values a card shows beside its title and its state. */
export function factFields(table: BusinessTable): TableField[] {
  const shown = [titleField(table), stateField(table)];
  return table.fields.filter(field => !shown.includes(field)).slice(0, MAX_FACTS);
}

/** The path of a file; those of a team have a name of their own. */
function filePathOf({ values }: TableRow, { id }: TableField): string {
  const value: unknown = values[id] ?? '';
  return typeof value === 'object' ? String((value as { name?: unknown }).name ?? '') : String(value);
}

/** As the user knows it, or as it is stored. */
export function fileNameOf(row: TableRow, field: TableField): string {
  const path = filePathOf(row, field);
  return row.file_names?.[path] ?? path.split(/[/\\]/).at(-1) ?? '';
}

export function badgeOf(field: TableField, value: unknown): string {
  const state = findState(field, value);
  if (state?.branch) return 'badge--warn';
  return state?.terminal ? 'badge--ok' : '';
}
