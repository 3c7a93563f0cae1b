/*
 * Builds the graph of a library and keeps what somebody has arranged in it. Nodes are made from
 * entry rows and their saved positions; edges come from the drawn ones in `graph.json`, from
 * groups and from neighbours, joined by `joinEntries`. Positions live in the database and drawn
 * edges in the library's folder. Both kinds of saving replace the whole earlier set and then
 * announce that the graph has changed.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import {
  listEntryRows,
  listNeighbours,
  listPositions,
  type NodePosition,
  replacePositions,
} from '../../../models/libraries.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { EntryMetadata, LibraryGraph } from '../../../shared/records/libraries.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { readJsonFile, writeJsonFile } from '../../../storage/jsonFile.ts';
import { joinEntries } from './edges.ts';
import { libraryDir } from './folder.ts';
import { refuseOtherIds } from './manage.ts';

export function getGraph(libraryId: string): LibraryGraph {
  refuseOtherIds(libraryId);
  const places = new Map(listPositions(libraryId).map(position => [position.id, position]));
  const nodes = listEntryRows(libraryId).map(({ id, batch_id: batchId, metadata_json }) => {
    const metadata = readRecord<EntryMetadata>(metadata_json) ?? {};
    // An entry that was never placed gets null for both coordinates.
    const { x = null, y = null } = places.get(id) ?? {};
    // An empty title counts as none, so the label falls back to the id in the metadata and at last
    // to that of the entry.
    return { id, label: metadata.title || metadata.id || id, x, y, batchId, metadata };
  });
  return { nodes, edges: joinEntries(nodes, storedEdges(libraryId), listNeighbours(libraryId)) };
}

/** Keeps where the nodes of a graph were placed; those that aren't named lose their place. */
export function savePositions(libraryId: string, nodes: unknown): void {
  refuseOtherIds(libraryId);
  if (!Array.isArray(nodes)) throw new Refusal(400, 'nodes array required');
  // Items of another shape are dropped without an error, and as the whole set is replaced, their
  // nodes lose their place too.
  replacePositions(libraryId, nodes.filter(isPosition));
  broadcast('library_graph_updated', { libraryId });
}

/**
 * `Number.isFinite` converts nothing: the text "3" is refused just like NaN.
 */
const isPosition = (node: unknown): node is NodePosition =>
  isRecord(node) &&
  typeof node.id === 'string' &&
  node.id !== '' &&
  Number.isFinite(node.x) &&
  Number.isFinite(node.y);

/** Keeps the edges that somebody has drawn, in place of all earlier ones. */
export function saveEdges(libraryId: string, edges: unknown): void {
  refuseOtherIds(libraryId);
  if (!Array.isArray(edges)) throw new Refusal(400, 'edges array required');
  if (!existsSync(libraryDir(libraryId))) throw new Refusal(500, t('api.library.dirNotFound'));
  // Other fields of the file are read again and kept; only `edges` is replaced.
  writeJsonFile(edgesFile(libraryId), { ...readEdgesFile(libraryId), edges });
  broadcast('library_graph_updated', { libraryId });
}

const edgesFile = (libraryId: string): string => join(libraryDir(libraryId), 'graph.json');
const readEdgesFile = (libraryId: string): Record<string, unknown> =>
  readJsonFile(edgesFile(libraryId), () => ({}));

/**
 * The file may hold anything, since `saveEdges` checks only for an array. Items that aren't
 * objects are left out here, and `joinEntries` skips those without usable ends.
 */
function storedEdges(libraryId: string): Record<string, unknown>[] {
  const { edges } = readEdgesFile(libraryId);
  return Array.isArray(edges) ? edges.filter(isRecord) : [];
}
