import type { WaitingState } from '../../../../shared/records/twinReplica.ts';
import type { TwinRow } from '../../../../shared/records/twins.ts';
import type { ProjectionView } from '../../../twins/index.ts';

/** A row as the user sees it: one that the company won't have may be nothing but the fact that made it. */
export interface VisibleRow {
  key: string;
  entity?: TwinRow;
  /** What this device has changed and the team hasn't taken over. */
  waiting?: WaitingState;
}

export const isDeletion = (waiting?: WaitingState): boolean => waiting?.fact.type === 'row.deleted';

const isCreation = (waiting?: WaitingState): boolean => waiting?.fact.type === 'row.created';

export function visibleRow({ find, states }: ProjectionView, key: string): VisibleRow | null {
  const [entity, waiting] = [find('entities', key), states.get(key)];
  if (entity ? !entity.deleted || isDeletion(waiting) : isCreation(waiting)) return { key, entity, waiting };
  return null;
}

/** The rows of a table, those last that never came to be. */
export function visibleRows(view: ProjectionView, tableKey: string): VisibleRow[] {
  const rows: VisibleRow[] = [];
  for (const entity of view.list('entities')) {
    if (entity.tableKey !== tableKey) continue;
    const waiting = view.states.get(entity.key);
    if (!entity.deleted || isDeletion(waiting)) rows.push({ key: entity.key, entity, waiting });
  }
  for (const [key, waiting] of view.states) {
    const isStuck = isCreation(waiting) && key.startsWith(`${tableKey}:`) && !view.find('entities', key);
    if (isStuck) rows.push({ key, waiting });
  }
  return rows;
}
