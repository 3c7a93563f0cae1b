import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';

/** Whether a search finds a row, as the backend would say: some value holds the words, but no id of a related row does. */
export function holdsText(
  { values }: Pick<TableRow, 'values'>,
  text: string,
  fields: Pick<TableField, 'id' | 'type'>[],
): boolean {
  const wanted = text.replaceAll(/[%_]/g, '').toLowerCase();
  const ids = new Set(fields.flatMap(({ id, type }) => (type === 'relation' ? id : [])));
  return (
    !wanted ||
    Object.entries(values).some(
      ([id, value]) => value !== null && !ids.has(id) && String(value).toLowerCase().includes(wanted),
    )
  );
}
