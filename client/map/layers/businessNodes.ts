import type { BusinessEntry, NodeEntry } from '../../../server/shared/records/map.ts';

/** All nodes of a business, pipeline after pipeline. */
export const businessNodes = (business: BusinessEntry | null | undefined): NodeEntry[] =>
  (business?.pipelines ?? []).flatMap(({ nodes }) => nodes);
