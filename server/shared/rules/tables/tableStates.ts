import type { SelectOption, TableField } from '../../records/tables.ts';

/** Rows without a state are counted under this name. */
export const NO_STATE = '(空)';

type Field = Pick<TableField, 'type' | 'options'>;

/** The field that says how far a row has come, on screens and between nodes: the first that can say anything. */
export function stateField<F extends Field>({ fields }: { fields: F[] }): F | undefined {
  return fields.find(({ type, options }) => type === 'select' && options !== null && options.length > 0);
}

/** Whether a contract that names a state means one of this field: it names no field, so that of `stateField` comes first. */
export function isStateOf<F extends Field & { id: string }>(
  { id }: { id: string },
  state: string,
  table: { fields: F[] },
): boolean {
  const main = stateField(table);
  return !main || main.id === id || !findState(main, state);
}

/** The states that work normally passes through, in order. */
export const mainPathStates = ({ options }: Field): SelectOption[] =>
  (options ?? []).filter(({ branch }) => !branch);

export const branchStates = ({ options }: Field): SelectOption[] =>
  (options ?? []).filter(({ branch }) => branch);

export const findState = ({ options }: Field, value: unknown): SelectOption | undefined =>
  options?.find(option => option.value === value);

export const isTerminalState = (field: Field, value: unknown): boolean =>
  Boolean(findState(field, value)?.terminal);

/** Where a row goes next if all is well; nowhere from the end of the main path, and from beside it. */
export function nextMainState(field: Field, value: unknown): SelectOption | undefined {
  const path = mainPathStates(field);
  const index = path.findIndex(option => option.value === value);
  return index < 0 ? undefined : path[index + 1];
}

/** What is unusual about a change of a row, in words for whoever made it. Nothing is forbidden. */
export function stateWarnings(
  fields: Pick<TableField, 'id' | 'name' | 'type' | 'options'>[],
  before: Record<string, unknown>,
  after: Record<string, unknown>,
  /** Ends the sentence about states of the main path that were passed over. */
  tellSkipped = (states: SelectOption[]) => `跳过${states.map(({ value }) => `「${value}」`).join('、')}`,
): string[] {
  return fields.flatMap(field => {
    const from = findState(field, before[field.id]);
    const to = findState(field, after[field.id]);
    if (!from || !to || from === to) return [];
    const warnings = from.terminal ? [`「${field.name}」从终态「${from.value}」改为「${to.value}」`] : [];
    const skipped = skippedStates(field, from, to);
    if (skipped.length > 0) {
      warnings.push(`「${field.name}」从「${from.value}」直接到「${to.value}」，${tellSkipped(skipped)}`);
    }
    return warnings;
  });
}

function skippedStates(field: Field, from: SelectOption, to: SelectOption): SelectOption[] {
  const path = mainPathStates(field);
  const [start, end] = [path.indexOf(from), path.indexOf(to)];
  return start < 0 || end < 0 ? [] : path.slice(start + 1, end);
}
