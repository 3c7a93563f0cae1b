import type { TableField, TableRow } from '../../../server/shared/records/tables.ts';
import { searchable } from '../../../server/shared/rules/text/searchable.ts';

/** Whether a search finds a row, as the backend would say: some value holds the words, or the name of a file or of a related row does. */
export function holdsText(
  { values, file_names: fileNames = {} }: Pick<TableRow, 'values' | 'file_names'>,
  text: string,
  fields: Pick<TableField, 'id' | 'type'>[],
  relationLabel: (fieldId: string, rowId: string) => string,
): boolean {
  const wanted = searchable(text);
  const links = new Set(fields.flatMap(({ id, type }) => (type === 'relation' ? id : [])));
  return Object.entries(values).some(([id, value]) => {
    if (value === null) return false;
    const own = typeof value === 'object' ? (value.name ?? '') : `${value} ${fileNames[value] ?? ''}`;
    const shown = links.has(id) ? relationLabel(id, String(value)) : own;
    return searchable(shown).includes(wanted);
  });
}
