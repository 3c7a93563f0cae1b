/*
 * Reads and changes the business map, in which businesses hold pipelines, pipelines hold nodes,
 * and links join nodes. Mounts, contracts and knowledge policies hang on the nodes, data
 * references on the business. Contracts and policies are replaced whole: a caller reads them first
 * and hands back what it read as `replaces`, so that a change made in between is noticed. Except
 * for `mapNodeOutputFileUrl`, which only builds an address, the methods return the promise of a
 * `request`.
 */
import type {
  ContractSuggestion,
  FlowEntry,
  HandOffCard,
  KnowledgePolicy,
  MapDataRef,
  MapTree,
  MountType,
  NodeChip,
  NodeContract,
  NodeOverview,
  NodeStatus,
  WiringEntry,
  WiringResult,
} from '../../../server/shared/records/map.ts';
import type { MapRun, MapRunRecord, OutputFile } from '../../../server/shared/records/nodeRuns.ts';
import { request, url } from './request.ts';

/**
 * The words that businesses, pipelines and nodes have in common. Both are optional because the
 * same shape serves creation and partial changes.
 */
interface Described {
  name?: string;
  description?: string;
}
/**
 * The id of what was just made, which later changes and the deletion need in their route.
 */
interface Created {
  id: string;
}
/**
 * A node's contract with what is known around it. Only `contract` is written back through
 * `putMapNodeContract`, also as its `replaces`; the other members are for reading.
 */
interface NodeContractAnswer {
  contract: NodeContract;
  status: NodeStatus;
  suggestions: ContractSuggestion[];
  wiring: WiringEntry[];
}

/** What the user says about one of the references that a node may use. */
export type SavedPolicy = Pick<KnowledgePolicy, 'dataRefId' | 'mode' | 'query'>;

/** The business map: what there is, and what hangs on its nodes. */
export const mapApi = {
  getMap: () => request<MapTree>('GET', '/api/map'),
  // `nodes` is keyed by text and may be missing, so callers need a fallback for the whole record
  // as well as for a single node.
  getMapOverview: () => request<{ nodes?: Record<string, NodeOverview> }>('GET', '/api/map/overview'),
  getMapContractStatus: () =>
    request<{ nodes?: Record<string, NodeChip> }>('GET', '/api/map/contract-status'),
  // Looks back over a number of days: without an argument the query is `?days=7`.
  getMapFlow: (days = 7) => request<{ flow?: FlowEntry[] }>('GET', url`/api/map/flow?days=${days}`),

  createMapBusiness: (business: Described & { color?: string }) =>
    request<Created>('POST', '/api/map/businesses', business),
  updateMapBusiness: (id: string, change: Described & { color?: string }) =>
    request('PATCH', url`/api/map/businesses/${id}`, change),
  deleteMapBusiness: (id: string) => request('DELETE', url`/api/map/businesses/${id}`),
  createMapPipeline: (pipeline: Described & { businessId: string }) =>
    request<Created>('POST', '/api/map/pipelines', pipeline),
  updateMapPipeline: (id: string, change: Described) =>
    request('PATCH', url`/api/map/pipelines/${id}`, change),
  deleteMapPipeline: (id: string) => request('DELETE', url`/api/map/pipelines/${id}`),
  createMapNode: (node: Described & { pipelineId: string }) =>
    request<Created>('POST', '/api/map/nodes', node),
  // For `executionMode`, null is a value of its own and differs from leaving the member out. The
  // pipeline can't be changed here; `moveMapNode` does that.
  updateMapNode: (id: string, change: Described & { executionMode?: 'manual' | null }) =>
    request('PATCH', url`/api/map/nodes/${id}`, change),
  deleteMapNode: (id: string) => request('DELETE', url`/api/map/nodes/${id}`),
  moveMapNode: (id: string, pipelineId: string) =>
    request('POST', url`/api/map/nodes/${id}/move`, { pipelineId }),
  // A link has a direction, from one node to the other. It is deleted by its own id, but its
  // contract is asked for by the two nodes, in `getMapEdgeContract`.
  createMapLink: (link: { fromNodeId: string; toNodeId: string; label?: string }) =>
    request<Created>('POST', '/api/map/links', link),
  deleteMapLink: (id: string) => request('DELETE', url`/api/map/links/${id}`),

  // Mounting an item may also wire it, so the answer carries the result of that beside the id;
  // `wiring` is null when there is none to report.
  createMapMount: (mount: { nodeId: string; itemType: MountType; itemId: string; alias?: string }) =>
    request<Created & { wiring: WiringResult | null }>('POST', '/api/map/mounts', mount),
  deleteMapMount: (id: string) => request('DELETE', url`/api/map/mounts/${id}`),

  getMapNodeContract: (id: string) => request<NodeContractAnswer>('GET', url`/api/map/nodes/${id}/contract`),
  /** Refused with the code `NODE_CHANGED` when there is another contract than the one that it replaces. */
  putMapNodeContract: (id: string, contract: NodeContract, replaces: NodeContract) =>
    request<{ contract: NodeContract; wiring: WiringResult }>('PUT', url`/api/map/nodes/${id}/contract`, {
      contract,
      replaces,
    }),
  // Order matters: `from` is the node that hands over and `to` the one that receives, so swapping
  // them asks about another edge.
  getMapEdgeContract: (from: string, to: string) =>
    request<HandOffCard>('GET', url`/api/map/edges/contract?from=${from}&to=${to}`),
  /** Subscribes the agent to the table; `on: false` ends that. */
  wireMapNode: (id: string, wire: { agentId: string; tableId: string; on?: false }) =>
    request('POST', url`/api/map/nodes/${id}/wire`, wire),

  // Answers the same shape as `getMapNodeKnowledge`, but for the whole business instead of one
  // node.
  getMapDataRefs: (businessId: string) =>
    request<{ refs: MapDataRef[]; policies: KnowledgePolicy[] }>(
      'GET',
      url`/api/map/businesses/${businessId}/refs`,
    ),
  // `refId` is the id of the thing referred to; the answer holds the id of the new reference
  // itself.
  addMapDataRef: (ref: { businessId: string; kind: 'kb' | 'library'; refId: string; alias?: string }) =>
    request<Created>('POST', '/api/map/data-refs', ref),
  deleteMapDataRef: (id: string) => request('DELETE', url`/api/map/data-refs/${id}`),
  getMapNodeKnowledge: (id: string) =>
    request<{ refs: MapDataRef[]; policies: KnowledgePolicy[] }>('GET', url`/api/map/nodes/${id}/knowledge`),
  /** Refused like a contract. */
  putMapNodeKnowledge: (id: string, policies: SavedPolicy[], replaces: KnowledgePolicy[]) =>
    request<{ policies: KnowledgePolicy[] }>('PUT', url`/api/map/nodes/${id}/knowledge`, {
      policies,
      replaces,
    }),

  /** The newest first, like the files. */
  getMapNodeRuns: (id: string) => request<{ runs: MapRun[] }>('GET', url`/api/map/nodes/${id}/runs`),
  // Takes the id of a run, not of a node, as does `retryMapCloseout`.
  getMapExecution: (id: string) => request<MapRunRecord>('GET', url`/api/map/executions/${id}`),
  retryMapCloseout: (id: string, returnToAgentId: string) =>
    request('POST', url`/api/map/executions/${id}/closeout/retry`, { returnToAgentId }),
  getMapNodeOutputs: (id: string) =>
    request<{ files: OutputFile[] }>('GET', url`/api/map/nodes/${id}/outputs`),
  // Sends nothing and returns the address at once. `mtime` is part of it, so a file with the same
  // name but another `mtime` has another address.
  mapNodeOutputFileUrl: (id: string, { name, mtime }: OutputFile) =>
    url`/api/map/nodes/${id}/outputs/file?path=${name}&mtime=${mtime}`,
};
