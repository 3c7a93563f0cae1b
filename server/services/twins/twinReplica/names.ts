import { rowTitle } from '../../../shared/rules/tables/rowTitles.ts';
import type { Twin } from './twins.ts';

/** The table of a row that is named by `<table>:<row>`, if the active release has it. */
export const tableOf = ({ shell }: Twin, key: string) =>
  shell?.definition.tables?.find(table => table.key === key.split(':')[0]);

/** What users know the row as, also a deleted one. */
export function titleOf(twin: Twin, key: string): string {
  const { fields = [] } = tableOf(twin, key) ?? {};
  const titleKey = (fields.find(field => (field.type ?? 'text') === 'text') ?? fields[0])?.key ?? '';
  return rowTitle({ id: key.split(':')[1]! }, twin.records.find('entities', key)?.values[titleKey]);
}
