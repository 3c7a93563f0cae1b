import { listHooks, listNodeHooks } from '../../../models/hooks.ts';
import { listMounts } from '../../../models/map/mounts.ts';
import { getContract } from '../../../models/map/nodes.ts';
import { getTable, listTables } from '../../../models/mapTables/tables.ts';
import type { EventConfig, Hook } from '../../../shared/records/hooks.ts';
import type { WiringEntry, WiringResult } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { wiringOf } from '../../../shared/rules/triggers.ts';
import { agentIds } from '../../../storage/personas/index.ts';
import { deleteTrigger, pauseTrigger } from '../../hooks/index.ts';
import { gone } from '../gone.ts';
import { type Wire, watchedTable, wire, wireAndResume } from './register.ts';
import { isHandedOver } from './spec.ts';

/** The mount of an agent who was deleted stays, but nobody is on duty there. */
function dutyAgents(nodeId: string): string[] {
  const known = agentIds();
  return listMounts(nodeId, 'agent').flatMap(({ item_id: id }) => (known.includes(id) ? id : []));
}

/** Has all agents on duty at a node woken by its tables. */
export const autoWireNode = (nodeId: string): WiringResult => autoWire(nodeId, listTables(nodeId));

/** Nobody comes to the node by himself until the user lets them. */
export function pauseNode(nodeId: string): void {
  for (const { id } of listNodeHooks(nodeId)) pauseTrigger(id);
}

export function autoWireTable(tableId: string): WiringResult {
  const table = getTable(tableId);
  return table ? autoWire(table.node_id, [table]) : wireAll([]);
}

const autoWire = (nodeId: string, tables: BusinessTable[]): WiringResult =>
  wireAll(
    dutyAgents(nodeId).flatMap(agentId =>
      tables.map(table => ({ agentId, nodeId, table, kind: 'auto' as const })),
    ),
  );

/** What can't be wired keeps nothing else from it. */
function wireAll(wires: Wire[], isToList = ({ isNew }: ReturnType<typeof wire>) => isNew): WiringResult {
  const result: WiringResult = { wired: 0, errors: [], imprecise: [] };
  for (const wanted of wires) {
    const pair = { agentId: wanted.agentId, tableId: wanted.table.id };
    try {
      const wired = wire(wanted);
      if (wired.isNew) result.wired++;
      if (!wired.isPrecise && isToList(wired)) result.imprecise.push(pair);
    } catch (error) {
      result.errors.push({ ...pair, error: (error as Error).message });
    }
  }
  return result;
}

/** Has an agent on duty at a node take over the rows of a table that was made elsewhere. */
export function wireUpstream(nodeId: string, agentId: string, tableId: string) {
  const table = getTable(tableId);
  if (!table) throw gone(`table not found: ${tableId}`);
  if (!dutyAgents(nodeId).includes(agentId))
    throw new Refusal(400, 'agent not mounted on this node', { code: 'NOT_ON_DUTY' });
  const { isNew, isPrecise } = wireAndResume({ agentId, nodeId, table, kind: 'suggested' });
  return {
    wired: Number(isNew),
    already: !isNew,
    imprecise: isNew && !isPrecise ? [{ agentId, tableId }] : [],
  };
}

export const unwireTable = (nodeId: string, agentId: string, tableId: string): { unwired: number } =>
  unwire(
    listNodeHooks(nodeId).filter(
      hook => hook.agentId === agentId && isHandOff(hook) && watchedTable(hook) === tableId,
    ),
  );

/** Nobody at a node is woken any more by a table that it doesn't take rows from. */
export const unwireHandOff = (nodeId: string, tableId: string): { unwired: number } =>
  unwire(listNodeHooks(nodeId).filter(hook => isHandOff(hook) && watchedTable(hook) === tableId));

const isHandOff = ({ origin }: Hook): boolean => origin.startsWith('suggested:');

/** An agent that leaves a node isn't woken for it any more. */
export const unwireAgent = (nodeId: string, agentId: string): { unwired: number } =>
  unwire(listNodeHooks(nodeId).filter(hook => hook.agentId === agentId));

function unwire(hooks: Hook[]): { unwired: number } {
  for (const { id } of hooks) deleteTrigger(id);
  return { unwired: hooks.length };
}

/** What wakes the agents of a node, of the triggers that watch tables for it. */
export function describeHooks(
  agentIds: string[],
  hooks: Hook[],
  nameOf: (tableId: string) => string | undefined,
): WiringEntry[] {
  return agentIds
    .flatMap(agentId => hooks.filter(hook => hook.agentId === agentId))
    .map(hook => {
      const tableId = watchedTable(hook);
      const { fieldFilters = null } = (hook.config ?? {}) as Partial<EventConfig>;
      return {
        hookId: hook.id,
        agentId: hook.agentId,
        tableId,
        tableName: (tableId && nameOf(tableId)) ?? null,
        auto: hook.origin.startsWith('auto:'),
        enabled: hook.enabled,
        precise: fieldFilters !== null && Object.keys(fieldFilters).length > 0,
        fieldFilters,
        fireCount: hook.fireCount,
        lastFiredAt: hook.lastFiredAt,
      };
    });
}

/** Brings the triggers of a node in line with its contract; nobody is woken by more tables than before. */
export const syncExistingNode = (nodeId: string): WiringResult => sync(listNodeHooks(nodeId));

/** The same for all that watch a table, when its states have changed, */
export const syncTable = (tableId: string): WiringResult =>
  sync(listHooks().filter(hook => watchedTable(hook) === tableId));

/** and for all there are: an earlier release may have left them, also those of agents who were deleted. */
export function syncExisting(): void {
  try {
    const known = agentIds();
    unwire(listHooks().filter(hook => wiringOf(hook) && !known.includes(hook.agentId)));
    const { errors } = sync(listHooks());
    if (errors.length > 0) console.warn('[Wiring] 既有表订阅协调存在失败:', errors);
  } catch (error) {
    console.error('[Wiring] 既有表订阅协调失败:', (error as Error).message);
  }
}

function sync(hooks: Hook[]): WiringResult {
  const wires = hooks.flatMap((hook): Wire[] => {
    const { kind, nodeId } = wiringOf(hook) ?? {};
    const table = getTable(watchedTable(hook) ?? '');
    if (!kind || !nodeId || !table || !dutyAgents(nodeId).includes(hook.agentId)) return [];
    if (kind === 'auto' || isHandedOver(table, getContract(nodeId))) {
      return [{ agentId: hook.agentId, nodeId, table, kind }];
    }
    unwire([hook]);
    return [];
  });
  return wireAll(wires, () => true);
}

/** The change that brought agents to or from a table is made, also if nobody is woken for it. */
export function tryWiring<Result>(name: string, change: () => Result): Result | null {
  try {
    return change();
  } catch (error) {
    console.error(`[Wiring] ${name}:`, (error as Error).message);
    return null;
  }
}
