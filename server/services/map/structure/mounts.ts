/*
 * Hangs apps, workflows, agents and hooks on nodes, and keeps for each mounted job how the fields
 * of a table map to its inputs and outputs. Adding or removing an agent also changes the wiring of
 * the node, which happens after the mount itself has been committed. Mappings live in the config
 * of the mount by table id, and are cleaned both on writing and on reading. A job may only be
 * given a mapping for a table that its node owns or fills.
 */
import { getHook } from '../../../models/hooks.ts';
import { getJob } from '../../../models/job.ts';
import * as mounts from '../../../models/map/mounts.ts';
import { businessOfNode, getContract } from '../../../models/map/nodes.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled } from '../../../shared/isText.ts';
import type { MapMount, MountType, TableMapping, WiringResult } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { wiringOf } from '../../../shared/rules/triggers.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { gone } from '../gone.ts';
import { autoWireNode, tryWiring, unwireAgent } from '../wiring/index.ts';
import { changeMap } from './changeMap.ts';
import { requireNode } from './nodes.ts';

export const MOUNT_TYPES: MountType[] = ['app', 'workflow', 'agent', 'hook'];

interface NewMount {
  nodeId: string;
  itemType: MountType;
  itemId: string;
  alias?: string | null;
}

/** Hangs something on a node that can work there; agents are woken by the tables of the node from now on. */
export function attachMount(mount: NewMount): { id: string; wiring: WiringResult | null } {
  const { nodeId, itemType, itemId } = mount;
  requireNode(nodeId);
  if (!MOUNT_TYPES.includes(itemType)) throw new Refusal(400, `unknown mount type: ${itemType}`);
  if (!isThere(itemType, itemId)) throw gone(`${itemType} not found: ${itemId}`);
  // Only this node is searched, so the same item can hang on several nodes.
  if (mounts.listMounts(nodeId, itemType).some(other => other.item_id === itemId)) {
    throw new Refusal(409, '该条目已挂载到这个环节', { code: 'ALREADY_MOUNTED' });
  }
  // This is false for the other types, which skips the test below. A hook that carries wiring is
  // kept by the wiring code and can't be mounted by hand.
  const hook = itemType === 'hook' && getHook(itemId);
  if (hook && wiringOf(hook)) {
    throw new Refusal(400, '这个触发器由工作台为值守 Agent 自动维护，不能添加', { code: 'OWN_TRIGGER' });
  }
  const id = changeMap(() => mounts.addMount(mount));
  // The mount is committed by now, so a failure in the wiring can't undo it. Null tells the caller
  // that this type isn't wired at all.
  const wiring = itemType === 'agent' ? tryWiring('autoWireNode', () => autoWireNode(nodeId)) : null;
  return { id, wiring };
}

function isThere(type: MountType, id: string): boolean {
  if (type === 'agent') return parseAgentMd(id) !== null;
  return (type === 'hook' ? getHook(id) : getJob(id)) !== null;
}

export function detachMount(id: string): void {
  // Read before the removal, as the unwiring needs the node and the agent from it. If there is no
  // such mount, or it holds no agent, the work ends after the removal.
  const mount = mounts.getMount(id);
  changeMap(() => mounts.removeMount(id));
  if (mount?.item_type !== 'agent') return;
  tryWiring('unwireAgent', () => unwireAgent(mount.node_id, mount.item_id));
}

/** How a mounted job works on the rows of a table. */
export function getMountTableConfig(mount: MapMount, tableId: string): TableMapping {
  const stored = mounts.readMountConfig(mount).tables?.[tableId];
  // A stored mapping that no longer passes is read as empty, so that showing it doesn't fail.
  // setMountTableConfig lets the same refusal through to its caller.
  try {
    return cleanMapping(stored);
  } catch {
    return { inputMapping: {}, outputMapping: {} };
  }
}

/** Says how it does; what is wrong with that is refused. */
export function setMountTableConfig(id: string, tableId: string, given: unknown): TableMapping {
  const table = getTable(tableId);
  if (!table) throw new Refusal(404, 'table not found');
  const mount = mounts.getMount(id);
  if (!mount) throw new Refusal(404, 'mount not found');
  if (!canMountDriveTable(mount, table)) throw new Refusal(400, 'mount cannot drive this table');
  const mapping = cleanMapping(given);
  // cleanMapping has to come first: it trims the values, and the field ids of `inputMapping` are
  // among them.
  assertFieldsNamed(table, mapping);

  const config = mounts.readMountConfig(mount);
  // The old entry is taken out in any case. An empty mapping thereby deletes it instead of storing
  // two empty objects, while the entries of other tables and the rest of the config are kept.
  const { [tableId]: _replaced, ...others } = isRecord(config.tables) ? config.tables : {};
  const isEmpty = Object.values(mapping).every(names => Object.keys(names).length === 0);
  const tables = isEmpty ? others : { ...others, [tableId]: mapping };
  changeMap(() => mounts.storeMountConfig(id, { ...config, tables }));
  return mapping;
}

/** Refuses a mapping that names a field which the table doesn't have. */
export function assertFieldsNamed(
  { fields }: BusinessTable,
  { inputMapping, outputMapping }: TableMapping,
): void {
  // Field ids stand on opposite sides: { topic: 'f1' } as input and { f2: 'result' } as output
  // name the fields f1 and f2.
  const named = [...Object.values(inputMapping), ...Object.keys(outputMapping)];
  const unknown = named.find(fieldId => !fields.some(({ id }) => id === fieldId));
  if (unknown) throw new Refusal(400, `mapping references unknown field: ${unknown}`);
}

function cleanMapping(mapping: unknown): TableMapping {
  const { inputMapping, outputMapping } = isRecord(mapping) ? mapping : {};
  return {
    inputMapping: cleanNames(inputMapping, 'inputMapping'),
    outputMapping: cleanNames(outputMapping, 'outputMapping'),
  };
}

/**
 * Missing or null counts as an empty mapping, while any other value that isn't a record is
 * refused. Values are trimmed and keys stay as given: { topic: ' f1 ' } becomes { topic: 'f1' }.
 */
function cleanNames(given: unknown, name: string): Record<string, string> {
  if (given === null || given === undefined) return {};
  if (!isRecord(given)) throw new Refusal(400, `${name} must be an object`);
  const entries = Object.entries(given);
  if (!entries.every(entry => entry.every(isFilled))) {
    throw new Refusal(400, `${name} keys and values must be non-empty strings`);
  }
  return Object.fromEntries(entries.map(([key, value]) => [key, String(value).trim()]));
}

/** A job works on the tables that were made at its node, and on others of the business that the node fills. */
export function canMountDriveTable(mount: MapMount | null, table: BusinessTable | null): boolean {
  // Agents and hooks drive no table, whatever their node produces.
  if (!mount || !table || !['app', 'workflow'].includes(mount.item_type)) return false;
  // A table of the node itself needs no contract. Any other has to be in the node's business and
  // listed under `produces`; to consume it isn't enough.
  if (table.node_id === mount.node_id) return true;
  if (!table.business_id || businessOfNode(mount.node_id) !== table.business_id) return false;
  return getContract(mount.node_id).produces.some(({ tableId }) => tableId === table.id);
}
