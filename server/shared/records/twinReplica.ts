import type { FactType, TwinFact, TwinValues } from './twins.ts';

// What a device keeps of the businesses that its member's company shares, and tells of them.

/** `accepted`: the company's server has it, but hasn't handed it out yet. `conflict`: it was refused. */
export type OutboxStatus = 'pending' | 'accepted' | 'conflict';

export interface CapabilityBinding {
  capabilityKey: string;
  itemType: 'agent' | 'workflow' | 'app';
  /** An agent, or a job. */
  itemId: string;
  updatedAt: string;
}

export interface PublicReplica {
  id: string;
  name: string;
  shellId: string;
  activeReleaseId: string | null;
  cursor: number;
  /** How many changes wait to go out, */
  pending: number;
  /** and how many were refused. */
  conflicts: number;
  accessState: 'active' | 'revoked';
  /** It is closed because the company no longer knows who works here, and opens again after a new login. */
  isLoginExpired?: true;
  audience: unknown;
  syncStatus: 'revoked' | 'offline' | 'conflict' | 'pending' | 'synced';
  lastSyncAt: string | null;
  lastError: string | null;
}

/** Who works here, as the company knows them. */
export interface TeamMember {
  companyId: string;
  customerId: string;
  memberId: string;
  userId: string;
  memberName: string;
  role: string;
  teams: { id: string; name: string }[];
  instanceId: string;
  serverUrl: string;
}

export interface TeamTwinsStatus {
  /** Whether this workbench belongs to a company. */
  configured: boolean;
  identity: TeamMember | null;
  twins: PublicReplica[];
}

/** What became of a change. */
export interface SentFact {
  /** The second part of what names it: a row, knowledge, a file or a capability. */
  id: string;
  factId: string;
  syncStatus: OutboxStatus | 'synced';
  error: string | null;
  /** The member may only read there. */
  isForbidden?: true;
}

/** Something that this device has changed and that hasn't come back yet. */
export interface WaitingState {
  /** `blocked`: it doesn't fit what others have done meanwhile, or waits behind something that doesn't. */
  status: 'pending' | 'conflict' | 'blocked';
  error: string | null;
  fact: TwinFact;
  /** What the user has written into a row and the team won't have, with what waits behind that. */
  refused: TwinValues;
  /** The fields in which a colleague was faster. */
  lateFields: string[];
}

interface TwinNews {
  twinId: string;
  seq: number;
  type: FactType;
  entityKey: string;
}

export interface TwinEvents {
  twin_shell_changed: TwinNews;
  twin_resources_changed: TwinNews;
  twin_table_changed: TeamRowNews | TeamTableChange;
  twin_execution_changed:
    | TwinNews
    /** How far this device is with something that was asked for, or with a batch of it. */
    | { twinId: string; requestId: string | null; action: string; detail: object };
}

export interface TeamRowNews {
  twinId: string;
  /** Absent for a change that the company has refused. */
  seq?: number;
  /** It was changed on this device, which has told it before. */
  isOwn?: true;
  /** The type of the fact, such as `row_created`; `table_changed` if all of the table is to be read again. */
  action: string;
  tableId: string;
  /** These two only of a change of a row. */
  rowId?: string;
  entityKey?: string;
}

/** A change that was made on this device. */
export interface TeamTableChange {
  tableId: string;
  tableName: string | null;
  nodeId: string | null;
  nodeName: null;
  scope: 'team';
  teamTwinId: string | null;
  action: 'row_created' | 'row_updated' | 'row_deleted' | 'row_transition';
  rowId: string;
  /** As they were asked for. */
  values?: Record<string, unknown>;
  /** All that the row held before. */
  previousValues?: Record<string, unknown>;
  actor?: string;
}
