import type { BusinessEntry, NodeEntry, PipelineEntry } from '../../../server/shared/records/map.ts';

/** A node of the business map and where it stands. */
export interface NodePlace {
  node: NodeEntry;
  pipeline: PipelineEntry;
  business: BusinessEntry;
}

/** All nodes of a business, pipeline after pipeline. */
export const businessNodes = (business: BusinessEntry | null | undefined): NodePlace[] =>
  business?.pipelines.flatMap(pipeline => pipeline.nodes.map(node => ({ node, pipeline, business }))) ?? [];
