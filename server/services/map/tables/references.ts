import { getNode } from '../../../models/map/nodes.ts';
import { tableRefs } from '../../../models/mapTables/references.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { agentName } from '../../../storage/personas/index.ts';

interface Leaving {
  nodeIds: string[];
  tableIds: string[];
}

/**
 * Refuses to delete a table that something names, and says what. References that go together with the table don't
 * count: those of nodes, with their triggers, and of tables. One that goes with its business is also kept by its own node when
 * that has moved to another business.
 */
export function assertTableDeletable(id: string, leaving: Leaving = { nodeIds: [], tableIds: [] }): void {
  const origins = leaving.nodeIds.flatMap(nodeId => [`auto:${nodeId}`, `suggested:${nodeId}`]);
  const all = tableRefs(id);
  const contracts = all.contracts.filter(({ nodeId }) => !leaving.nodeIds.includes(nodeId));
  const hooks = all.hooks.filter(({ origin }) => !origins.includes(origin));
  const relationFields = all.relationFields.filter(field => !leaving.tableIds.includes(field.table_id));

  const table = getTable(id);
  const home = table && leaving.tableIds.includes(id) ? getNode(table.node_id) : null;
  const nodes = home && !leaving.nodeIds.includes(home.id) ? [{ id: home.id, name: home.name }] : [];

  const quote = (names: string[]) => names.map(name => `「${name}」`).join('、');
  const parts = [
    nodes.length > 0 && `表「${table!.name}」位于其他业务的环节${quote(nodes.map(({ name }) => name))}`,
    contracts.length > 0 &&
      `环节契约 ${contracts.length} 处（${quote(contracts.map(({ nodeName }) => nodeName))}）`,
    relationFields.length > 0 &&
      `relation 字段 ${relationFields.length} 处（${quote(relationFields.map(field => `${field.table_name}.${field.name}`))}）`,
    hooks.length > 0 && `表订阅钩子 ${hooks.length} 个`,
  ].filter(Boolean);
  if (parts.length === 0) return;
  const uses = [
    ...nodes.map(({ name }) => name),
    ...contracts.map(({ nodeName }) => nodeName),
    ...relationFields.map(field => `${field.table_name}.${field.name}`),
    ...hooks.map(({ agentId }) => agentName(agentId)),
  ];
  throw new Refusal(409, `表被引用，不可删除：${parts.join('；')}`, {
    code: 'TABLE_REFERENCED',
    details: {
      refs: { contracts, hooks, relationFields, ...(nodes.length > 0 && { nodes }) },
      table: table?.name,
      uses: [...new Set(uses)].join(' · '),
    },
  });
}
