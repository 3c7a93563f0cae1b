/*
 * Deletes nodes, pipelines and whole businesses from the inside out, each in one transaction. The
 * three share the same helpers, so the hooks of a node are removed with it whichever way it goes.
 * Only the deletion of a business takes tables and data references along.
 */
import * as map from '../../../models/map/businesses.ts';
import { removeDataRefsOf } from '../../../models/map/knowledge.ts';
import { listNodes, removeNode } from '../../../models/map/nodes.ts';
import * as tables from '../../../models/mapTables/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { removeNodeHooks } from '../../hooks/index.ts';
import { removePackaged } from '../packages/examples.ts';
import { assertTableDeletable } from '../tables/references.ts';
import { changeMap } from './changeMap.ts';

/** What was mounted on a node stays, and its tables do, as they belong to the business. */
export const deleteNode = (id: string): void => changeMap(() => takeNode(id));

export const deletePipeline = (id: string): void => changeMap(() => takePipeline(id));

/** With its tables, unless something outside of the business names one of them. */
export function deleteBusiness(id: string): void {
  if (!map.getBusiness(id)) throw new Refusal(404, '业务不存在');
  changeMap(() => {
    const pipelines = map.listPipelines(id);
    const nodeIds = pipelines.flatMap(pipeline => listNodes(pipeline.id)).map(node => node.id);
    const tableIds = tables.listTables(null, id).map(table => table.id);
    // Every table is checked before the first deletion. The check is given the nodes and tables
    // that go together, so it can tell references among them from those outside; a refusal ends
    // the transaction.
    for (const tableId of tableIds) assertTableDeletable(tableId, { nodeIds, tableIds });
    for (const pipeline of pipelines) takePipeline(pipeline.id);
    for (const tableId of tableIds) tables.deleteTable(tableId);
    removeDataRefsOf(id);
    map.removeBusiness(id);
  });
  // Runs only after the transaction has succeeded, so a refused deletion doesn't reach it.
  removePackaged(id);
}

function takePipeline(id: string): void {
  for (const node of listNodes(id)) takeNode(node.id);
  map.removePipeline(id);
}

function takeNode(id: string): void {
  removeNodeHooks(id);
  removeNode(id);
}
