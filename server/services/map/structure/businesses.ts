/*
 * Creates and changes businesses and their pipelines. A business, or a pipeline that is added on
 * its own, is refused with 409 before anything is written if its trimmed name is taken. The writes
 * go through changeMap, so a business and its planned pipelines and nodes are stored together or
 * not at all.
 */
import * as map from '../../../models/map/businesses.ts';
import { addNode } from '../../../models/map/nodes.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { gone } from '../gone.ts';
import { changeMap } from './changeMap.ts';

type Description = map.Description & { name: string };

export interface PipelinePlan extends Description {
  nodes: Description[];
}

interface Built {
  id: string;
  pipelines: { id: string; name: string; nodes: { id: string; name: string }[] }[];
}

/** Makes a business, and with it the pipelines that are planned, each with its nodes in order. */
export function createBusiness(
  business: Description & { color?: string | null },
  plan: PipelinePlan[] = [],
): Built {
  const name = business.name.trim();
  if (map.isBusinessName(name))
    throw new Refusal(409, `已存在同名业务「${name}」`, { code: 'BUSINESS_EXISTS', details: { name } });
  return changeMap(() => {
    const id = map.addBusiness({ ...business, name });
    const pipelines = plan.map(({ nodes, ...pipeline }) => {
      // Nodes are added under the id of their pipeline, so the pipeline has to come first. Both
      // maps follow the order of the plan, and so do the returned ids.
      const pipelineId = map.addPipeline(id, pipeline);
      const built = nodes.map(node => ({ id: addNode(pipelineId, node), name: node.name }));
      return { id: pipelineId, name: pipeline.name, nodes: built };
    });
    return { id, pipelines };
  });
}

export function updateBusiness(id: string, changes: map.Description & { color?: string | null }): void {
  changeMap(() => map.updateBusiness(id, changes));
}

export function createPipeline(businessId: string, pipeline: Description): string {
  const name = pipeline.name.trim();
  const siblings = map.listPipelines(businessId);
  // Names have to differ only within one business, and the comparison is exact: ' Sales ' is
  // trimmed and collides with 'Sales', while 'sales' doesn't.
  if (siblings.some(sibling => sibling.name === name)) {
    throw new Refusal(409, `已存在同名链路「${name}」`, { code: 'PIPELINE_EXISTS', details: { name } });
  }
  if (!map.getBusiness(businessId)) throw gone(`business not found: ${businessId}`);
  return changeMap(() => map.addPipeline(businessId, { ...pipeline, name }));
}

export function updatePipeline(id: string, changes: map.Description): void {
  changeMap(() => map.updatePipeline(id, changes));
}
