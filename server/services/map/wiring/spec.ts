import type { NodeContract } from '../../../shared/records/map.ts';
import type { BusinessTable, TableField } from '../../../shared/records/tables.ts';
import type { WiringKind } from '../../../shared/rules/triggers.ts';

/** For which rows of a table an agent is woken; for any change where that can't be told for sure. */
export type WiringSpec = {
  field: TableField;
  state: string;
  /** Where a row goes when the agent takes it; null if the next state says more than that somebody works on it. */
  claimState: string | null;
} | null;

/** What is the state of a row here is a rule of its own: only a field about which there is no doubt will do. */
export function wiringSpec(
  { id, fields }: BusinessTable,
  { consumes }: NodeContract,
  kind: WiringKind,
): WiringSpec {
  const selects = fields.filter(({ type, options }) => type === 'select' && options?.length);
  const state = kind === 'auto' ? entryState(selects) : agreedState(consumes, { id, fields });
  const holders = holdersOf(state, fields);
  const [field] = holders;
  if (!state || !field || holders.length > 1) return null;
  const options = field.options ?? [];
  const index = options.findIndex(({ value }) => value === state);
  const next = firstOnPath(options.slice(index + 1));
  return { field, state, claimState: next && meansInWork(next) ? next : null };
}

function entryState(selects: TableField[]): string | null {
  const [field] = selects;
  return selects.length === 1 ? firstOnPath(field!.options ?? []) : null;
}

/** Any other name may stand for somebody else's work, or for an end. */
const IN_WORK = [
  ...['处理中', '进行中', '执行中', '办理中', '工作中', '正在处理', '正在进行'],
  ...['in progress', 'in process', 'in work', 'processing', 'being processed', 'working', 'working on it'],
  ...['ongoing', 'under way', 'underway', 'doing', 'wip', 'work in progress'],
];

/** "In-Progress", "IN_PROGRESS" and "🔧 In progress" are the same words. */
const meansInWork = (state: string): boolean =>
  IN_WORK.includes(
    state
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim(),
  );

type Table = Pick<BusinessTable, 'id' | 'fields'>;

/** A state that was removed from the table isn't agreed on any more. */
function agreedState(consumes: NodeContract['consumes'], { id, fields }: Table): string | null {
  const states = consumes.flatMap(({ tableId, state }) => (tableId === id && state ? [state] : []));
  const left = states.filter(state => holdersOf(state, fields).length > 0);
  return left.length === 1 ? left[0]! : null;
}

const holdersOf = (state: string | null, fields: TableField[]): TableField[] =>
  fields.filter(({ type, options }) => type === 'select' && options?.some(({ value }) => value === state));

/** Whether rows of a table can still reach what a node has agreed on for them. */
export function isHandedOver({ id, fields }: Table, { consumes }: NodeContract): boolean {
  const agreed = consumes.filter(({ tableId }) => tableId === id);
  return agreed.length === 0 || agreed.some(({ state }) => !state || holdersOf(state, fields).length > 0);
}

const firstOnPath = (options: NonNullable<TableField['options']>): string | null =>
  options.find(({ terminal, branch }) => !terminal && !branch)?.value ?? null;
