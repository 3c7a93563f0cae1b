import type { MapNode, NodeContract } from '../../server/shared/records/map.ts';

/** Which tables a node takes its work from and which it fills; nothing where that can't be read. */
export function nodeContract(
  node: Pick<MapNode, 'contract_json'> | null | undefined,
): Pick<NodeContract, 'consumes' | 'produces'> {
  const { consumes, produces } = parse(node?.contract_json);
  return {
    consumes: Array.isArray(consumes) ? consumes : [],
    produces: Array.isArray(produces) ? produces : [],
  };
}

/** An entry of a contract; without a state, all rows of the table are meant. */
export const contractEntry = (tableId: string, state?: string | null): NodeContract['consumes'][number] =>
  state ? { tableId, state } : { tableId };

function parse(json: string | null | undefined): Partial<NodeContract> {
  try {
    return JSON.parse(json || '{}') ?? {};
  } catch {
    return {};
  }
}
