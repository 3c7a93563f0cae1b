import type { RowValues, TableField } from '../../../../server/shared/records/tables.ts';
import { readFieldValue } from '../../../../server/shared/rules/tables/fieldValues.ts';

/** What a form holds: texts for numbers, and what teams keep of a file. */
export type Values = Record<string, unknown>;

export const isEmpty = (value: unknown): boolean => (value ?? '') === '';

/** What the user has changed, and nothing else, so that what others have changed meanwhile stays. */
export function changesOf(fields: TableField[], edits: Values, stored: RowValues): Values {
  const changed = fields.filter(
    field => field.id in edits && keptOf(field, edits[field.id]) !== keptOf(field, stored[field.id]),
  );
  return Object.fromEntries(changed.map(({ id }) => [id, edits[id]]));
}

/** As the backend keeps it: "12" and 12 are the same number. */
function keptOf(field: TableField, value: unknown): unknown {
  const reading = readFieldValue(field, value);
  return 'fault' in reading ? value : reading.value;
}
