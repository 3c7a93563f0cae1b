import type { LibraryEdge, LibraryEntry } from '../../../server/shared/records/libraries.ts';

export interface DrawnEdge {
  source: string;
  target: string;
  /** None for entries that were only indexed together. */
  type?: string;
}

/** The backend finds these itself, each time. */
const FOUND_TYPES = ['batch', 'tag', 'semantic'];
/** Whether somebody has drawn the edge, so that it can be deleted. */
export const isOwn = ({ type }: DrawnEdge): boolean => type !== undefined && !FOUND_TYPES.includes(type);

/** An edge has no direction. */
export const edgeKey = ({ source, target }: DrawnEdge): string => [source, target].sort().join('|');

/**
 * The edges among the entries of a page. Those that were indexed together form a chain, as each joined with each would
 * hide everything else.
 */
export function edgesAmong(entries: LibraryEntry[], known: LibraryEdge[]): DrawnEdge[] {
  const batches = Map.groupBy(entries, ({ batchId }) => batchId);
  const edges = new Map<string, DrawnEdge>();
  const add = (edge: DrawnEdge) => edges.set(edgeKey(edge), edge);
  for (const [batchId, batch] of batches) {
    if (!batchId) continue;
    for (const [at, { id }] of batch.slice(1).entries()) add({ source: batch[at]!.id, target: id });
  }
  const ids = new Set(entries.map(({ id }) => id));
  for (const { source, target, type } of known) {
    if (type !== 'batch' && ids.has(source) && ids.has(target)) add({ source, target, type });
  }
  return [...edges.values()];
}

/** What is stored when an edge is drawn; nothing when somebody has joined the two already. */
export function withEdge(known: LibraryEdge[], edge: LibraryEdge): LibraryEdge[] | null {
  const key = edgeKey(edge);
  const drawn = known.filter(isOwn);
  return drawn.some(other => edgeKey(other) === key) ? null : [...drawn, edge];
}

export function withoutEdge(known: LibraryEdge[], edge: DrawnEdge): LibraryEdge[] {
  const key = edgeKey(edge);
  return known.filter(other => isOwn(other) && edgeKey(other) !== key);
}
