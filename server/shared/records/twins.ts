// Team twins: businesses that a company's team shares. Their structure comes in releases; all else that happens in
// them is told by facts, which the company's server puts in order.

export type TwinValues = Record<string, unknown>;

/** Who has done something, and on which installation. */
export interface TwinActor {
  memberId: string;
  instanceId: string;
  kind: 'user' | 'agent' | 'system';
}

/** What a device knows of a row: the version that the team has told it, 0 for none, and what it hasn't sent yet. */
export interface SeenRow {
  version: number;
  unsent: string[];
}

/** What the facts of each type tell. */
export interface FactPayloads {
  'row.created': { values: TwinValues };
  /** Null clears a field. */
  'row.values_updated': { values: TwinValues };
  'row.transitioned': {
    set: TwinValues;
    spawn?: { tableKey: string; rowKey: string; values: TwinValues } | null;
  };
  'row.deleted': object;
  'execution.requested': {
    actionKey: string;
    /** Whether the work may be done again when it is unknown how far it had come. */
    idempotent: boolean;
    capabilityKey?: string;
    input?: TwinValues;
    seen?: SeenRow;
  };
  'execution.claimed': { requestId: string; leaseUntil: string };
  'execution.completed': { requestId: string; resultFactIds: string[] };
  'execution.failed': { requestId: string; error: string; resultFactIds: string[] };
  'execution.cancelled': { requestId: string; reason?: string };
  'responsibility.assigned': { capabilityKey: string; memberId: string; instanceId: string };
  'knowledge.published': { title: string; content: string };
  'knowledge.revised': { title: string; content: string };
  'knowledge.withdrawn': { reason?: string };
  'artifact.published': { name: string; sha256: string; size: number; mimeType?: string };
  'artifact.withdrawn': { reason?: string };
  'shell.activated': { releaseId: string };
}

export type FactType = keyof FactPayloads;

/** What a device tells the others. */
export type TwinFact<Type extends FactType = FactType> = {
  [One in Type]: {
    protocolVersion: 1;
    factId: string;
    twinId: string;
    type: One;
    /** The release that the writer worked with. */
    shellReleaseId: string;
    entityKey: string;
    /** The version of what is changed that the writer has seen. */
    baseVersion?: number;
    actor: TwinActor;
    occurredAt: string;
    payload: FactPayloads[One];
  };
}[Type];

/** A fact with what the company's server has added. */
export type AcceptedFact<Type extends FactType = FactType> = TwinFact<Type> & {
  companyId: string;
  /** Counted from 1 in each twin, without gaps. */
  seq: number;
  receivedAt: string;
  contentHash: string;
};

interface TwinRecord {
  version: number;
  shellReleaseId: string;
  createdBy: TwinActor;
  createdAt: string;
  updatedBy: TwinActor;
  updatedAt: string;
}

export interface TwinRow extends TwinRecord {
  /** `<tableKey>:<rowKey>` */
  key: string;
  tableKey: string;
  rowKey: string;
  deleted: boolean;
  values: TwinValues;
}

export interface TwinKnowledge extends TwinRecord {
  key: string;
  title: string;
  content: string;
  status: 'published' | 'withdrawn';
}

export interface TwinArtifact extends TwinRecord {
  artifactId: string;
  name: string;
  sha256: string;
  size: number;
  mimeType: string | null;
  status: 'shared' | 'withdrawn';
}

/** Work that a member has asked for at a row. */
export interface TwinRequest {
  requestId: string;
  entityKey: string;
  actionKey: string;
  capabilityKey: string | null;
  input: TwinValues;
  idempotent: boolean;
  status: 'requested' | 'claimed' | 'completed' | 'failed' | 'cancelled';
  shellReleaseId: string;
  requestedBy: TwinActor;
  completedBy?: TwinActor;
  failedBy?: TwinActor;
  error?: string;
  resultFactIds?: string[];
  cancelledBy?: TwinActor;
  cancellationReason?: string;
}

/** Keeps all others from working at a row. */
export interface TwinClaim {
  requestId: string;
  actor: TwinActor;
  leaseUntil: string;
}

/** Whose device does what is asked of a capability. */
export interface TwinResponsibility {
  capabilityKey: string;
  memberId: string;
  instanceId: string;
  assignedBy: TwinActor;
  assignedAt: string;
}

/** All that the facts of a twin come to. */
export interface TwinProjection {
  protocolVersion: 1;
  /** The number of the last fact. */
  seq: number;
  activeShellReleaseId: string | null;
  entities: Record<string, TwinRow>;
  requests: Record<string, TwinRequest>;
  /** By row. */
  claims: Record<string, TwinClaim>;
  /** By capability. */
  responsibilities: Record<string, TwinResponsibility>;
  knowledge: Record<string, TwinKnowledge>;
  artifacts: Record<string, TwinArtifact>;
}
