import type { CapabilityBinding, PublicReplica } from './twinReplica.ts';
import type { ShellCapability } from './twinShell.ts';

// The business map: businesses, their pipelines of nodes, and what hangs on each node.

export interface MapBusiness {
  id: string;
  name: string;
  description: string | null;
  color: string | null;
  sort: number;
  created_at: string;
  logical_key: string | null;
  /** JSON of what its package has brought. */
  package_json: string | null;
}

export interface MapPipeline {
  id: string;
  business_id: string;
  name: string;
  description: string | null;
  sort: number;
  created_at: string;
  logical_key: string | null;
}

export interface MapNode {
  id: string;
  pipeline_id: string;
  name: string;
  description: string | null;
  /** Work goes from node to node in this order. */
  sort: number;
  created_at: string;
  /** `manual`: a person does the work, so no agent is missing. */
  execution_mode: 'manual' | null;
  /** JSON of `NodeContract`. */
  contract_json: string | null;
  logical_key: string | null;
}

export type MountType = 'app' | 'workflow' | 'agent' | 'hook';

/** Something that works at a node; an agent is on duty there. */
export interface MapMount {
  id: string;
  node_id: string;
  item_type: MountType;
  /** A job, for apps and workflows; else an agent or a trigger. */
  item_id: string;
  alias: string | null;
  /** JSON of `MountConfig`. */
  config_json?: string | null;
  sort: number;
  created_at?: string;
  logical_key?: string | null;
  /** These two only where a team's business names the work. */
  scope?: 'team';
  capabilityKey?: string;
}

export interface MapLink {
  id: string;
  from_node_id: string;
  to_node_id: string;
  label: string | null;
  kind: string;
  created_at: string;
  logical_key: string | null;
}

export interface MapTree {
  businesses: BusinessEntry[];
  links: LinkEntry[];
}

export type BusinessEntry = Entry<MapBusiness> & TeamBusinessMarks & { pipelines: PipelineEntry[] };
export type PipelineEntry = Entry<MapPipeline> & { nodes: NodeEntry[] };
export type NodeEntry = Entry<MapNode> & {
  mounts: MapMount[];
  /** Of a team's node: what can work there, and what does so on this device. */
  capabilities?: (ShellCapability & { binding: CapabilityBinding | null })[];
};
type LinkEntry = Entry<MapLink>;

/** What only the user's own things have; those that a team shares come from a release. */
type OwnMember = 'created_at' | 'logical_key' | 'package_json';

type Entry<Thing> = Omit<Thing, OwnMember> &
  Partial<Pick<Thing, OwnMember & keyof Thing>> & { scope?: 'team'; teamTwinId?: string };

interface TeamBusinessMarks extends Partial<Pick<PublicReplica, 'activeReleaseId' | 'syncStatus'>> {
  teamName?: string;
  pending?: number;
  conflicts?: number;
}

/** Which tables a node takes its work from and which it fills. */
export interface NodeContract {
  /** With a state only rows in that one are handed over, else those that are finished. */
  consumes: { tableId: string; state?: string }[];
  produces: { tableId: string }[];
  /** Suggestions that the user doesn't want to see again. */
  dismissed: { kind: 'consumes' | 'produces'; tableId: string; state?: string }[];
}

/** An entry that the contract of a node could have. */
export interface ContractSuggestion {
  kind: 'produces' | 'consumes';
  tableId: string;
  tableName: string;
  /** Where the table was made. */
  nodeId: string;
  /** These two only for what the node would take. */
  nodeName?: string;
  state?: string | null;
  reason: 'own_table' | 'upstream' | 'relation';
}

/** How much waits for a node in other tables, and how much is under way in its own. */
export interface NodeStatus {
  pending: number;
  active: number;
  consumes: {
    tableId: string;
    tableName: string;
    state: string | null;
    count: number;
    nodeId: string;
  }[];
  tables: {
    tableId: string;
    name: string;
    rowCount: number;
    /** Rows by state, those without one under the empty text; null for a table without states. */
    dist: Record<string, number> | null;
    active: number;
  }[];
}

/** Who does the work of a node. */
export type Coverage = 'manual' | 'handoff_pending' | 'automatic' | 'flow' | 'unconfigured';

/** What the card of a node says about its tables. */
export interface NodeChip extends Pick<NodeStatus, 'pending' | 'active'> {
  /** How many suggestions there are for what it could take, by the node that they come from. */
  suggestFrom: Record<string, number>;
  coverage: Coverage;
}

/** What goes from one node to another. */
export interface HandOffCard {
  from: { id: string; name: string };
  to: { id: string; name: string };
  handoffs: {
    tableId: string;
    tableName: string;
    state: string | null;
    count: number;
    /** Some of the rows that wait. */
    sampleRows: { id: string; title: string }[];
    stateOptions: { value: string; meaning: string; terminal: boolean; branch: boolean }[];
  }[];
  suggestions: ContractSuggestion[];
  wiring: WiringEntry[];
  /** How many rows have come that far lately. */
  flow: number;
  contract: NodeContract;
}

export interface FlowEntry {
  from: string;
  to: string;
  count: number;
}

/** What came of having agents woken by tables. */
export interface WiringResult {
  wired: number;
  errors: { agentId: string; tableId: string; error: string }[];
  /** Woken by any change of the table, as it can't be told for sure which rows are meant. */
  imprecise: { agentId: string; tableId: string }[];
}

/** A trigger that wakes an agent of a node when a table has work for it. */
export interface WiringEntry {
  hookId: string;
  agentId: string;
  tableId: string | null;
  tableName: string | null;
  /** For a table of the node itself; else the user has decided it. */
  auto: boolean;
  enabled: boolean;
  precise: boolean;
  /** The state that wakes the agent, by field id. */
  fieldFilters: Record<string, unknown> | null;
  fireCount: number;
  lastFiredAt: string | null;
}

/** How a mounted job works on the rows of tables, by table id. */
export interface MountConfig {
  tables?: Record<string, TableMapping>;
  [member: string]: unknown;
}

export interface TableMapping {
  /** The field that each input of the job is taken from. */
  inputMapping: Record<string, string>;
  /** By field id, the member of the job's result that is written back; `$text` is all of it. */
  outputMapping: Record<string, string>;
}

/** A document or a library that a business may use. */
export interface MapDataRef {
  id: string;
  business_id: string;
  kind: 'kb' | 'library';
  ref_id: string;
  alias: string | null;
  sort: number;
  created_at: string;
  logical_key: string | null;
}

/** `required`: every run at the node begins with it; `on_demand`: its agents may look it up. */
export type KnowledgeMode = 'required' | 'on_demand';

export interface KnowledgePolicy {
  nodeId: string;
  dataRefId: string;
  mode: KnowledgeMode;
  /** What is searched for; null for words that are taken from the run. */
  query: string | null;
  kind: 'kb' | 'library';
  refId: string;
  alias: string | null;
}

/** A node and what is around it. */
export interface NodeContext {
  node: Pick<MapNode, 'id' | 'name' | 'description' | 'sort' | 'pipeline_id'> & {
    pipeline_name: string;
    pipeline_description: string | null;
    business_name: string;
    business_description: string | null;
  };
  /** Counted from 0. */
  position: number;
  siblingCount: number;
  /** Names of the nodes that work comes from, */
  upstream: string[];
  /** and of those that it goes to. */
  downstream: string[];
}

/** What the card of a node shows. */
export interface NodeOverview {
  status: 'attention' | 'running' | 'awaiting' | 'closed' | 'scheduled' | 'idle';
  when: string;
  returnToAgentId: string | null;
  /** The step that is worked on, counted from 1; only while something runs, like what follows. */
  currentStep?: number;
  totalSteps?: number;
  currentStepTitle?: string;
}

export interface MapEvents {
  /** Something of the map has changed; who shows it reads it again. */
  map_updated: Record<string, never>;
}
