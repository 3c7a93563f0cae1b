/*
 * Offers the capabilities found on a team's nodes as mounts for one table. Hooks are filtered out
 * first; each of the others gets a config whose only table entry is this table's id, with the
 * author's field keys replaced by the ids of the fields here. A capability without a binding stays
 * in the list with an empty `item_id`.
 */
import type { NodeEntry } from '../../../server/shared/records/map.ts';
import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import type { ShellCapability } from '../../../server/shared/records/twinShell.ts';
import { translate as t } from '../../shared/i18n.ts';
import type { DrivingMount } from '../tables/batch/mounts.ts';
import { isBindable } from './capabilities.ts';

/** What can work on the rows of a team's table. What nobody does here is asked of whoever is on duty. */
export const drivingCapabilities = (nodes: NodeEntry[], table: BusinessTable): DrivingMount[] =>
  nodes
    .flatMap(({ capabilities = [] }) => capabilities)
    .filter(isBindable)
    .map(capability => ({
      id: capability.key,
      item_type: capability.kind,
      item_id: capability.binding?.itemId ?? '',
      config_json: JSON.stringify({ tables: { [table.id]: mappingFor(capability, table) } }),
      name: capability.name,
      desc: t(`mapSharing.team.${capability.binding ? 'worksHere' : 'worksElsewhere'}`),
    }));

/** Its author names fields by keys. */
function mappingFor({ config }: ShellCapability, { logicalKey = '', fields }: BusinessTable) {
  const { inputMapping = {}, outputMapping = {} } = config?.tables[logicalKey] ?? {};
  // Input mappings hold the key as their value and output mappings as their name, so the id
  // replaces opposite sides below. A key that no field has becomes an empty text.
  const idOf = (key: string) => fields.find(field => field.logicalKey === key)?.id ?? '';
  return {
    inputMapping: Object.fromEntries(Object.entries(inputMapping).map(([name, key]) => [name, idOf(key)])),
    outputMapping: Object.fromEntries(
      Object.entries(outputMapping).map(([key, place]) => [idOf(key), place]),
    ),
  };
}
