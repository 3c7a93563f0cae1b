/*
 * Creates, changes and moves the nodes of pipelines and links them across pipelines. The place of
 * a node is a number counted from 0 in its pipeline, and a move numbers the affected pipelines
 * anew in one transaction, so that no gaps or doubles are left. Moving to the end is a special
 * case of moving to an index.
 */
import { getPipeline } from '../../../models/map/businesses.ts';
import { hasKnowledge } from '../../../models/map/knowledge.ts';
import * as links from '../../../models/map/links.ts';
import * as nodes from '../../../models/map/nodes.ts';
import type { MapNode } from '../../../shared/records/map.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { gone } from '../gone.ts';
import { changeMap } from './changeMap.ts';

interface NodeFields {
  name?: string | null;
  description?: string | null;
  executionMode?: unknown;
}

export function requireNode(id: string): MapNode {
  const node = nodes.getNode(id);
  if (!node) throw gone(`node not found: ${id}`);
  return node;
}

/** At the end of a pipeline. */
export function createNode(pipelineId: string, node: NodeFields & { name: string }): string {
  if (!getPipeline(pipelineId)) throw gone(`pipeline not found: ${pipelineId}`);
  const executionMode = readMode(node.executionMode);
  return changeMap(() => nodes.addNode(pipelineId, { ...node, name: node.name.trim(), executionMode }));
}

export function updateNode(id: string, { name, description, ...others }: NodeFields): void {
  // A missing member and a null differ here: { executionMode: null } passes null on for storing,
  // while without the member no mode is passed at all.
  const mode = 'executionMode' in others ? { executionMode: readMode(others.executionMode) } : {};
  changeMap(() => nodes.updateNode(id, { name, description, ...mode }));
}

function readMode(mode: unknown): nodes.ExecutionMode {
  if (mode === undefined || mode === null) return null;
  if (mode !== 'manual') throw new Refusal(400, 'executionMode must be manual or null');
  return mode;
}

/** To the end of a pipeline, also of its own. */
export function moveNode(id: string, pipelineId: string): void {
  // The node itself isn't counted, so the number of the others is the last valid index, also
  // within its own pipeline.
  reorderNode(id, pipelineId, nodes.listNodes(pipelineId).filter(node => node.id !== id).length);
}

/** Puts a node at a place of a pipeline, counted from 0 without the node itself. */
export function reorderNode(id: string, pipelineId: string, index: number): void {
  const node = nodes.getNode(id);
  const businessId = nodes.businessOfNode(id);
  const target = getPipeline(pipelineId);
  if (!node || !businessId || !target) throw gone('node or target pipeline not found');
  if (!Number.isInteger(index) || index < 0) {
    throw new Refusal(400, 'index must be a non-negative integer');
  }
  // Policies refer to entries of one business, as replaceNodeKnowledge demands, and would point
  // into the old one after the move. Within the business they stay valid.
  if (target.business_id !== businessId && hasKnowledge(id)) {
    throw new Refusal(409, '请先移除该环节的知识配置，再移动到其他业务', { code: 'KNOWLEDGE_POLICIES' });
  }
  const others = nodes.listNodes(pipelineId).filter(other => other.id !== id);
  // An index equal to the length is allowed and means the end.
  if (index > others.length) throw new Refusal(400, 'index exceeds target pipeline length');
  changeMap(() => {
    // Within one pipeline there is nothing to close up, as the second loop numbers all its nodes.
    // Otherwise the nodes left behind move up to fill the gap.
    const left = node.pipeline_id === pipelineId ? [] : nodes.listNodes(node.pipeline_id);
    for (const [sort, other] of left.filter(other => other.id !== id).entries()) {
      nodes.placeNode(other.id, node.pipeline_id, sort);
    }
    // toSpliced returns a new array with the node put in: A, B and C with D at index 1 give A, D,
    // B, C, stored as 0 to 3.
    for (const [sort, moved] of others.toSpliced(index, 0, node).entries()) {
      nodes.placeNode(moved.id, pipelineId, sort);
    }
  });
}

/** A relation between nodes that don't follow each other in a pipeline. */
export function createLink(fromNodeId: string, toNodeId: string, label?: string | null): string {
  requireNode(fromNodeId);
  requireNode(toNodeId);
  return changeMap(() => links.addLink(fromNodeId, toNodeId, label));
}

export function deleteLink(id: string): void {
  changeMap(() => links.removeLink(id));
}
