import type { BusinessEntry } from '../../../server/shared/records/map.ts';

/** How many rows went from node to node lately, by both ids with an arrow between. */
export type FlowMap = Map<string, number> | Record<string, number>;

export interface DeliveryEdge {
  key: string;
  pipelineId: string;
  from: string;
  to: string;
  flow: number;
}

/** Each node hands over to the next one of its pipeline. */
export function deliveryEdges(
  business: BusinessEntry | null | undefined,
  flowMap?: FlowMap | null,
): DeliveryEdge[] {
  const flowOf = (pair: string) => (flowMap instanceof Map ? flowMap.get(pair) : flowMap?.[pair]) ?? 0;
  return (business?.pipelines ?? []).flatMap(({ id, nodes }) =>
    nodes.slice(1).map(({ id: to }, at) => {
      const from = nodes[at]!.id;
      const pair = `${from}->${to}`;
      return { key: `${id}:${pair}`, pipelineId: id, from, to, flow: flowOf(pair) };
    }),
  );
}
