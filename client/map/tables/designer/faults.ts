import { translate as t } from '../../../shared/i18n.ts';
import type { FieldDraft, StateDraft, TableDraft } from './draft.ts';

/** New fields without a name are left out. */
export const isKept = ({ id, name }: FieldDraft): boolean => Boolean(id || name.trim());

/** What is wrong with the design of a table; empty when nothing is. */
export function faultOf({ name, fields }: TableDraft): string {
  const missing = (what: string) => t('table.fieldRequired', { name: t(`table.${what}`) });
  if (!name.trim()) return missing('tableName');
  if (!fields.some(isKept)) return missing('fields');
  for (const field of fields.filter(isKept)) {
    if (!field.name.trim()) return missing('fieldName');
    const fault = faultOfKind(field);
    if (fault) return t(`table.${fault}`, { field: field.name });
  }
  return '';
}

function faultOfKind({ type, refTableId, options }: FieldDraft): string | undefined {
  if (type === 'relation' && !refTableId) return 'targetMissing';
  if (type !== 'select') return;
  if (!options.some(({ value }) => value.trim())) return 'statesMissing';
  if (options.some(state => isDouble(state, options))) return 'stateTwice';
}

/** Whether a state before it has the same name. */
export function isDouble({ key, value }: StateDraft, states: StateDraft[]): boolean {
  const first = states.find(state => state.value.trim() === value.trim());
  return value.trim() !== '' && first?.key !== key;
}
