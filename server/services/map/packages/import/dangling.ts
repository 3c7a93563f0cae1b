/*
 * Checks that every key used as a reference in a checked definition is declared in it. The
 * declared keys of nodes, tables and data references go into sets, and all references are tested
 * against those. It has to run before insertBusiness, which turns keys into ids without asking
 * whether they exist.
 */
import { Refusal } from '../../../../shared/refusal.ts';
import type { CheckedDefinition } from './checkDefinition.ts';

/** Refuses a structure in which something names what isn't in it. */
export function refuseDangling({ business, tables, capabilities, dataRefs, links }: CheckedDefinition): void {
  const nodes = business.pipelines.flatMap(pipeline => pipeline.nodes);
  const nodeKeys = new Set(nodes.map(({ key }) => key));
  const tableKeys = new Set(tables.map(({ key }) => key));
  const dataRefKeys = new Set(dataRefs.map(({ key }) => key));
  // Two references may be absent: a table without a node, and a field that names no other table.
  const isWhole =
    tables.every(
      ({ businessKey, nodeKey, fields }) =>
        businessKey === business.key &&
        (nodeKey === undefined || nodeKeys.has(nodeKey)) &&
        fields.every(({ refTableKey }) => refTableKey === null || tableKeys.has(refTableKey)),
    ) &&
    capabilities.every(({ nodeKey }) => nodeKeys.has(nodeKey)) &&
    links.every(({ fromNodeKey, toNodeKey }) => nodeKeys.has(fromNodeKey) && nodeKeys.has(toNodeKey)) &&
    nodes.every(
      ({ contract: { consumes, produces, dismissed }, knowledge }) =>
        [...consumes, ...produces, ...dismissed].every(({ tableKey }) => tableKeys.has(tableKey)) &&
        knowledge.every(({ dataRefKey }) => dataRefKeys.has(dataRefKey)),
    );
  // One refusal covers every case and doesn't say which reference failed.
  if (!isWhole) {
    throw new Refusal(400, '壳定义包含悬空引用，已停止导入', { code: 'DANGLING_MAP_REFERENCE' });
  }
}
