import type { NodeContract } from '../../../shared/records/map.ts';
import type { ShellNode } from '../../../shared/records/twinShell.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import type { Twin } from '../twinReplica/index.ts';

/** What a node of a release takes and fills, with the ids that its tables have here. */
export function contractOf(twin: Twin, { contract }: ShellNode): NodeContract {
  const { consumes = [], produces = [], dismissed = [] } = contract ?? {};
  const named = <Entry extends { tableKey: string; tableId?: string }>(entry: Entry) => ({
    ...entry,
    tableId: entry.tableId?.includes(':table:')
      ? entry.tableId
      : teamId(twin.id, 'table', entry.tableKey ?? entry.tableId),
  });
  const wired = { consumes: consumes.map(named), produces: produces.map(named) };
  // Only its author dismisses suggestions, and nobody reads here which.
  return { ...wired, dismissed: dismissed as unknown as NodeContract['dismissed'] };
}
