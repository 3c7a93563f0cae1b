/*
 * Makes the comparators with which rows are sorted by a time, a field or a group. They read values
 * through cells and compare them with one function that copes with empty and mixed ones. Except
 * within a group, equal values are settled by the row's key, so the order doesn't depend on how
 * the rows arrived.
 */
import type { TableField } from '../../../../shared/records/tables.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { foldText } from '../../../../shared/rules/text/foldText.ts';
import { type Cell, cellOf, shownCell } from './cells.ts';
import type { TeamTable } from './tables.ts';
import { fieldOf } from './values.ts';
import type { VisibleRow } from './visible.ts';

type Order = (one: VisibleRow, other: VisibleRow) => number;

/**
 * A row without an entity has only its waiting fact, whose time then stands for both.
 */
const timeOf = ({ entity, waiting }: VisibleRow, name: 'createdAt' | 'updatedAt'): string =>
  entity?.[name] ?? waiting!.fact.occurredAt;

/** Each row is read once, however often it is compared. */
function by(cell: (row: VisibleRow) => unknown, isAscending = true): Order {
  const values = new Map<VisibleRow, unknown>();
  const readOnce = (row: VisibleRow) => {
    if (!values.has(row)) values.set(row, cell(row));
    return values.get(row);
  };
  const way = isAscending ? 1 : -1;
  // The direction turns the key comparison round too, so descending is the exact mirror of
  // ascending, and empty values move from first to last.
  return (one, other) => way * (compare(readOnce(one), readOnce(other)) || compare(one.key, other.key));
}

/** The oldest first. */
export const byTime: Order = (one, other) =>
  compare(timeOf(one, 'createdAt'), timeOf(other, 'createdAt')) || compare(one.key, other.key);

const TIMES = { created_at: 'createdAt', updated_at: 'updatedAt' } as const;

export function orderBy(table: TeamTable, sort: string): Order {
  // The ids of fields hold colons, too.
  const isWhole = sort in TIMES || fieldOf(table, sort) || !sort.includes(':');
  // `created_at:asc` is split into `created_at` and `:asc`. A bare `created_at` leaves an empty
  // end, which means descending, as does any end other than `:asc`.
  const end = isWhole ? sort.length : sort.lastIndexOf(':');
  const [key, isAscending] = [sort.slice(0, end), sort.slice(end) === ':asc'];
  if (key === 'created_at' || key === 'updated_at') return by(row => timeOf(row, TIMES[key]), isAscending);
  const field = fieldOf(table, key);
  if (!field) throw new Refusal(400, `unknown sort field: ${key}`);
  // States follow the order of the field's options, not the alphabet.
  if (field.type === 'select') return by(placeOf(table, field), isAscending);
  const cell = shownCell(table, field);
  return by(row => {
    const value = cell(row);
    return typeof value === 'string' ? foldText(value) : value;
  }, isAscending);
}

/** State by state; rows without one come last. */
export function byGroup(table: TeamTable, name: string): Order {
  const field = fieldOf(table, name);
  // An unknown group leaves all rows equal, so the sort alone decides; an unknown sort field is
  // refused.
  if (!field) return () => 0;
  const place = placeOf(table, field);
  const order = by(row => place(row) ?? Number.POSITIVE_INFINITY);
  // Rows of one state must come out as 0 here. `by` would settle them by key, and the sort that
  // follows would never be asked.
  return (one, other) => (place(one) === place(other) ? 0 : order(one, other));
}

/** Where its state stands in the order of the field; behind all others if that was removed. */
function placeOf(table: TeamTable, field: TableField): Cell {
  const cell = cellOf(table, field);
  const places = new Map(field.options?.map(({ value }, at) => [value, at]));
  return row => {
    const state = cell(row);
    // With options `new` and `done`, `done` gives 1, a removed state gives the largest number and
    // an empty cell gives undefined, which `byGroup` turns into infinity to put it last.
    return (state ?? null) === null ? undefined : (places.get(String(state)) ?? Number.MAX_VALUE);
  };
}

/** Nothing comes before numbers, and these before texts. */
function compare(one: unknown, other: unknown): number {
  const [first, second] = [rank(one), rank(other)];
  if (first !== second) return first - second;
  if (first === 0 || one === other) return 0;
  return (one as string) < (other as string) ? -1 : 1;
}

const rank = (value: unknown): number => {
  if (value === undefined || value === null) return 0;
  return typeof value === 'number' ? 1 : 2;
};
