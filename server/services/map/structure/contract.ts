/*
 * Replaces the contract of a node and brings its triggers in line with it. The input is untyped,
 * so it is first read into clean entries, then checked against the version that the caller has
 * seen, and only then stored. Wiring comes last: hand-offs of tables that are no longer consumed
 * are removed, and the rest is synced from the stored contract.
 */
import { businessOfNode, getContract, storeContract } from '../../../models/map/nodes.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { NodeContract, WiringResult } from '../../../shared/records/map.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { gone } from '../gone.ts';
import { syncExistingNode, unwireHandOff } from '../wiring/index.ts';
import { changeMap } from './changeMap.ts';
import { refuseUnseen } from './versions.ts';

/**
 * Says which tables a node takes its work from and which it fills; what it said before is forgotten. The triggers that it
 * has already follow.
 */
export function setContract(
  nodeId: string,
  given: unknown,
  replaces?: unknown,
): { contract: NodeContract; wiring: WiringResult } {
  const businessId = businessOfNode(nodeId);
  if (!businessId) throw gone(`node not found: ${nodeId}`);
  const { consumes, produces, dismissed } = isRecord(given) ? given : {};
  // Read before the write, as the old contract is needed three times: to let its tables pass
  // again, to compare it with `replaces`, and to find what has been dropped.
  const stored = getContract(nodeId);
  // For `produces` a state is read and then left out, so two entries for one table that differ
  // only in it become one.
  const contract: NodeContract = {
    consumes: withoutDoubles(readEntries(consumes, 'consumes', { businessId, stored })),
    produces: withoutDoubles(
      readEntries(produces, 'produces', { businessId, stored }).map(({ tableId }) => ({ tableId })),
    ),
    dismissed: withoutDoubles(readDismissed(dismissed)),
  };
  refuseUnseen(stored, replaces);
  changeMap(() => storeContract(nodeId, contract));
  const taken = new Set(contract.consumes.map(({ tableId }) => tableId));
  // Only tables that are gone altogether are unwired: with t1 and t2 stored and t2 and t3 given,
  // that is t1. A table that only got another state is still in `taken` and is left to the sync.
  for (const { tableId } of stored.consumes) if (!taken.has(tableId)) unwireHandOff(nodeId, tableId);
  return { contract, wiring: syncExistingNode(nodeId) };
}

/** What stood there before stays possible: the node may have moved to another business, or the table be gone. */
function readEntries(
  given: unknown,
  kind: 'consumes' | 'produces',
  { businessId, stored }: { businessId: string; stored: NodeContract },
): { tableId: string; state?: string }[] {
  return listOf(given, kind).map(entry => {
    const { tableId, state } = isRecord(entry) ? entry : {};
    if (!tableId) throw new Refusal(400, `${kind} entry requires tableId`);
    const id = String(tableId);
    if (!stored[kind].some(entry => entry.tableId === id)) assertTableOf(businessId, id);
    return { tableId: id, ...stateMember(state) };
  });
}

function assertTableOf(businessId: string, tableId: string): void {
  const table = getTable(tableId);
  if (!table) throw gone(`table not found: ${tableId}`);
  if (table.business_id !== businessId) {
    throw new Refusal(400, 'contract table must belong to the same business');
  }
}

function readDismissed(given: unknown): NodeContract['dismissed'] {
  return listOf(given, 'dismissed').flatMap(entry => {
    const { kind, tableId, state } = isRecord(entry) ? entry : {};
    // An unusable dismissal is dropped without a refusal, unlike an entry of the other two lists,
    // and its table isn't looked up.
    if (!tableId || (kind !== 'consumes' && kind !== 'produces')) return [];
    return [{ kind, tableId: String(tableId), ...stateMember(state) }];
  });
}

function listOf(given: unknown, name: string): unknown[] {
  if (given === null || given === undefined) return [];
  if (!Array.isArray(given)) throw new Refusal(400, `${name} must be a list`);
  return given;
}

/**
 * A blank state leaves the member out instead of storing an empty one, so that withoutDoubles sees
 * both forms as the same entry.
 */
function stateMember(given: unknown): { state?: string } {
  const state = String(given ?? '').trim();
  return state ? { state } : {};
}

/**
 * The JSON text is the key, so entries have to be built with their members in the same order, as
 * the readers above do. { tableId: 't1', state: 'new' } given twice is kept once; the same table
 * with another state stays as a second entry.
 */
function withoutDoubles<Entry extends object>(entries: Entry[]): Entry[] {
  return [...new Map(entries.map(entry => [JSON.stringify(entry), entry])).values()];
}
