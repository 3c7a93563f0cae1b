import type { LibraryEdge, LibraryNode } from '../../../shared/records/libraries.ts';

/** Each of a larger group with each other would be more lines than anybody can see, or a page can draw. */
const LARGEST_MESH = 30;

type Pair = { source?: unknown; target?: unknown; type?: unknown };

/**
 * All edges of a graph. Two entries have one edge at most: the first of these reasons names its type, and what somebody has
 * drawn comes before what was found.
 */
export function joinEntries(
  nodes: Pick<LibraryNode, 'id' | 'batchId' | 'metadata'>[],
  drawn: Pair[],
  neighbours: Pair[],
): LibraryEdge[] {
  const edges = new Map<string, LibraryEdge>();
  const add = ({ source, target, type }: Pair, usualType: string) => {
    if (typeof source !== 'string' || typeof target !== 'string' || !source || !target) return;
    const key = source < target ? `${source}|${target}` : `${target}|${source}`;
    if (!edges.has(key))
      edges.set(key, { source, target, type: typeof type === 'string' && type ? type : usualType });
  };
  const addGroups = (groups: Map<string, string[]>, type: string) => {
    for (const group of groups.values()) for (const pair of pairs(group)) add(pair, type);
  };
  for (const edge of drawn) add(edge, 'manual');
  addGroups(
    groupBy(nodes, node => (node.batchId ? [node.batchId] : [])),
    'batch',
  );
  addGroups(
    groupBy(nodes, node => tagsOf(node.metadata.tags)),
    'tag',
  );
  for (const pair of neighbours) add(pair, 'semantic');
  return [...edges.values()];
}

function groupBy<Node extends { id: string }>(
  nodes: Node[],
  groupsOf: (node: Node) => string[],
): Map<string, string[]> {
  const groups = new Map<string, string[]>();
  for (const node of nodes) {
    for (const name of groupsOf(node)) {
      const group = groups.get(name);
      if (group) group.push(node.id);
      else groups.set(name, [node.id]);
    }
  }
  return groups;
}

const tagsOf = (tags: unknown): string[] =>
  Array.isArray(tags) ? [...new Set(tags.filter(tag => typeof tag === 'string' && tag.trim()))] : [];

/** Each entry with all that follow, or in a large group with the next one. */
function* pairs(group: string[]): Generator<Pair> {
  const reach = group.length > LARGEST_MESH ? 1 : group.length;
  for (const [index, source] of group.entries()) {
    for (const target of group.slice(index + 1, index + 1 + reach)) yield { source, target };
  }
}
