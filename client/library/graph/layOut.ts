import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type SimulationNodeDatum,
} from 'd3-force';
import type { DrawnEdge } from './edges.ts';

export interface Place {
  x: number;
  y: number;
}

interface Node extends SimulationNodeDatum {
  id: string;
}

const LINK_PX = 120;
const REPULSION = -300;
/** With room for the labels. */
const NODE_ROOM_PX = 46;
/** Keeps nodes without a link near the others. */
const PULL = 0.06;
const STEPS = 300;

/**
 * Finds a place for each node. The others start where they were, and the held ones stay there. The same nodes and edges
 * always come out the same, so that a drawing is known again.
 */
export function layOut(
  ids: string[],
  edges: DrawnEdge[],
  { places, held }: { places: ReadonlyMap<string, Place>; held: ReadonlySet<string> },
): Map<string, Place> {
  const nodes = ids.map((id): Node => {
    const place = places.get(id);
    return { id, ...place, ...(place && held.has(id) && { fx: place.x, fy: place.y }) };
  });
  const links = edges.map(({ source, target }) => ({ source, target }));
  forceSimulation(nodes)
    .force(
      'link',
      forceLink<Node, (typeof links)[number]>(links)
        .id(({ id }) => id)
        .distance(LINK_PX),
    )
    .force('charge', forceManyBody().strength(REPULSION))
    .force('x', forceX().strength(PULL))
    .force('y', forceY().strength(PULL))
    .force('collide', forceCollide(NODE_ROOM_PX))
    .stop()
    .tick(STEPS);
  return new Map(nodes.map(({ id, x = 0, y = 0 }) => [id, { x, y }]));
}
