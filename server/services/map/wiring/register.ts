import { listHooks } from '../../../models/hooks.ts';
import { getContract, getNode } from '../../../models/map/nodes.ts';
import type { EventConfig, Hook } from '../../../shared/records/hooks.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { WiringKind } from '../../../shared/rules/triggers.ts';
import { changeTrigger, registerTrigger, resumeTrigger, wakeForRows } from '../../hooks/index.ts';
import { wiringSpec } from './spec.ts';
import { describeWiring, wiringInstruction } from './texts.ts';

export interface Wire {
  agentId: string;
  nodeId: string;
  table: BusinessTable;
  kind: WiringKind;
}

/** The table that a trigger watches. */
export function watchedTable({ config }: Hook): string | null {
  const { filters } = (config ?? {}) as Partial<EventConfig>;
  return filters?.tableId === undefined ? null : String(filters.tableId);
}

/**
 * Has an agent woken by a table. A trigger that does so already stays the same one, and paused if it is, but says what
 * holds now.
 */
export function wire({ agentId, nodeId, table, kind }: Wire): {
  isNew: boolean;
  isPrecise: boolean;
  hook: Hook | null;
} {
  const origin = `${kind}:${nodeId}`;
  const spec = wiringSpec(table, getContract(nodeId), kind);
  const [node = '', upstream = ''] = [nodeId, table.node_id].map(id => getNode(id)?.name);
  const wanted = {
    description: describeWiring(table, spec),
    config: {
      event: 'table_updated',
      ...(spec && { fieldFilters: { [spec.field.id]: spec.state } }),
      filters: { tableId: table.id },
    },
    instruction: wiringInstruction({ kind, table, node, upstream }, spec),
  };
  const isPrecise = spec !== null;
  const existing = listHooks(agentId).findLast(
    hook => hook.origin === origin && watchedTable(hook) === table.id,
  );
  if (existing) {
    const { description, config, instruction } = existing;
    const isSame = JSON.stringify({ description, config, instruction }) === JSON.stringify(wanted);
    return { isNew: false, isPrecise, hook: isSame ? existing : changeTrigger(existing.id, wanted) };
  }
  try {
    const hook = registerTrigger(agentId, { type: 'event', origin, ...wanted });
    wakeForRows(hook);
    return { isNew: true, isPrecise, hook };
  } catch (error) {
    // It is woken by this very change for another reason.
    if (error instanceof Refusal && error.code === 'DUPLICATE_TRIGGER') {
      return { isNew: false, isPrecise, hook: null };
    }
    throw error;
  }
}

/** The same, and wakes the agent again if its trigger was paused. */
export function wireAndResume(wanted: Wire): ReturnType<typeof wire> {
  const wired = wire(wanted);
  if (wired.hook && !wired.hook.enabled) resumeTrigger(wired.hook.id);
  return wired;
}
