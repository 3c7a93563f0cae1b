import type { MapNode, NodeContract } from '../../records/map.ts';

/** Which tables a node takes its work from and which it fills. What can't be read, or was never there, reads as empty. */
export function readContract(node?: Pick<MapNode, 'contract_json'> | null): NodeContract {
  const { consumes, produces, dismissed } = parse(node?.contract_json);
  const list = <Entry>(entries?: Entry[]): Entry[] => (Array.isArray(entries) ? entries : []);
  return { consumes: list(consumes), produces: list(produces), dismissed: list(dismissed) };
}

function parse(json: string | null | undefined): Partial<NodeContract> {
  try {
    return JSON.parse(json || '{}') ?? {};
  } catch {
    return {};
  }
}
