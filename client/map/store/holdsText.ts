import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';

/** Whether a search finds a row, as the backend would say: some value holds the words, or the title of a related row does. */
export function holdsText(
  { values }: Pick<TableRow, 'values'>,
  text: string,
  fields: Pick<TableField, 'id' | 'type'>[],
  relationLabel: (fieldId: string, rowId: string) => string,
): boolean {
  const wanted = text.toLowerCase();
  const links = new Set(fields.flatMap(({ id, type }) => (type === 'relation' ? id : [])));
  return Object.entries(values).some(([id, value]) => {
    if (value === null) return false;
    const shown = links.has(id) ? relationLabel(id, String(value)) : String(value);
    return shown.toLowerCase().includes(wanted);
  });
}
