import type {
  KnowledgePolicy,
  MapTree,
  MountType,
  NodeContext,
  NodeContract,
  WiringResult,
} from '../../../shared/records/map.ts';
import type { LookUpResult } from '../../../shared/records/nodeKnowledge.ts';
import type { BusinessTable, TableCounts, TableRow } from '../../../shared/records/tables.ts';

type Fields = Record<string, unknown>;

/** What agents do with business tables, as `agent:` and their id. What can't be done is thrown as a refusal. */
export interface TableService {
  createTable: (
    table: { nodeId: string; name: string; fields: Fields[] },
    actor: string,
  ) => { id: string; wiring: WiringResult | null };
  deleteTable: (id: string, actor: string) => void;
  addField: (tableId: string, field: Fields, actor: string) => string;
  updateField: (id: string, changes: Fields, actor: string) => void;
  deleteField: (id: string, actor: string) => void;
  aggregate: (tableId: string) => TableCounts;

  listTables: (nodeId: string) => BusinessTable[];
  getTable: (id: string) => BusinessTable | null;
  getRow: (id: string) => TableRow | null;
  listRows: (tableId: string, query: { filters?: Fields; limit: number; offset: number }) => TableRow[];
  createRow: (tableId: string, values: Fields, actor: string) => Promise<RowWrite & { id: string }>;
  updateRow: (id: string, values: Fields, actor: string) => Promise<RowWrite>;
  deleteRow: (id: string, actor: string) => Promise<RowWrite>;
  claimRows: (
    tableId: string,
    claim: { fieldId: string; fromState: string; toState?: string },
    actor: string,
    turn: { taskId: string; agentId: string } | null,
  ) => {
    rows: TableRow[];
    unfinished: TableRow[];
    inWork: { agentId: string }[];
    leftBefore: string[];
  };
  /** Whether somebody else has moved a row on since the turn has claimed it; told once for each. */
  isOvertaken: (rowId: string, values: Fields, turn: { taskId: string; actor: string }) => boolean;
  /** Which agents work on rows that they have claimed without moving them, by row. */
  workersOf: (rowIds: string[]) => Record<string, string>;
  transitionRow: (
    id: string,
    move: { set: Fields; spawn: { tableId: string; values: Fields } | null },
    actor: string,
  ) => Promise<RowWrite & { spawnedId: string | null }>;
  startBatch: (
    tableId: string,
    batch: { jobId: string; filters?: Fields; inputMapping: Record<string, string>; actor: string },
  ) => { batchId: string; total: number };
}

/** What is unusual about a change, and whether the team has it already, if the row is shared. */
export interface RowWrite {
  warnings?: string[];
  syncStatus?: string;
  error?: string | null;
}

export interface Described {
  name: string;
  description?: string | null;
}

/** What agents do with the business map. */
export interface MapService {
  readTree: () => MapTree;
  listTables: () => BusinessTable[];
  nodeContext: (nodeId: string) => NodeContext | null;
  getContract: (nodeId: string) => NodeContract;
  createBusiness: (
    business: Described & { color?: string | null },
    pipelines: (Described & { nodes: Described[] })[],
  ) => { id: string; pipelines: { id: string; name: string; nodes: { id: string; name: string }[] }[] };
  createNode: (pipelineId: string, node: Described) => string;
  reorderNode: (id: string, pipelineId: string, index: number) => void;
  createLink: (fromNodeId: string, toNodeId: string, label?: string | null) => string;
  setContract: (nodeId: string, contract: object) => { contract: NodeContract; wiring: WiringResult };
  attachMount: (mount: { nodeId: string; itemType: MountType; itemId: string; alias?: string | null }) => {
    id: string;
    wiring: WiringResult | null;
  };
  detachMount: (id: string) => void;
  addDataRef: (businessId: string, ref: { kind: string; refId: string; alias?: string | null }) => string;
  replaceNodeKnowledge: (nodeId: string, policies: object[]) => KnowledgePolicy[];
}

/** The run at a node that a turn works for. */
export interface KnowledgeScope {
  executionId: string;
  nodeId: string;
  caller: 'execution' | 'closeout';
}

/** What the agents of such a run may look up. */
export interface NodeKnowledge {
  listOnDemand: (scope: KnowledgeScope) => object[];
  searchOnDemand: (
    scope: KnowledgeScope,
    request: { dataRefId: string; query: string; limit?: unknown },
  ) => Promise<LookUpResult>;
  readOnDemand: (
    scope: KnowledgeScope,
    request: { dataRefId: string; entryId?: string | null; offset?: unknown; limit?: unknown },
  ) => Promise<LookUpResult>;
}
