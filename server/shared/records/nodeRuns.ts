// What has been done at the nodes of the business map, as users follow it.

import type { CloseoutStatus, ExecutionContext, ExecutionStatus, KnowledgeCall } from './jobs.ts';
import type { KnowledgeSnapshot } from './nodeKnowledge.ts';

export interface MapRun {
  id: string;
  jobId: string;
  /** What its job is called at the node. */
  name: string;
  status: ExecutionStatus;
  executionStatus: ExecutionStatus;
  /** How far the agent has come who takes the result over; null when nobody does. */
  closeoutStatus: CloseoutStatus | null;
  closeoutMessage: string;
  returnToAgentId: string | null;
  /** What became of the row that the run worked for. */
  writeback: { status: string; error: string | null } | null;
  context: Omit<ExecutionContext, 'knowledge'>;
  knowledge: RunKnowledgeSummary | null;
  startedAt: string | null;
  completedAt: string | null;
  closedAt: string | null;
  inputSummary: string;
}

/** One run with its steps. */
export interface MapRunRecord extends Omit<MapRun, 'knowledge'> {
  knowledge: RunKnowledge | null;
  steps: { order?: number; title: string; status: string; output?: string | null }[];
  /** Null until the run has completed. */
  output: string | null;
  /** These two only while it runs. */
  currentStep?: number;
  totalSteps?: number;
}

export interface RunKnowledgeSummary
  extends Pick<
    KnowledgeSnapshot,
    'schemaVersion' | 'nodeId' | 'businessId' | 'status' | 'createdAt' | 'onDemandSupported' | 'error'
  > {
  counts: { required: number; onDemand: number; sources: number; omitted: number };
}

/** What a run knows, and what its agents have looked up. */
export interface RunKnowledge
  extends RunKnowledgeSummary,
    Pick<KnowledgeSnapshot, 'policies' | 'required' | 'onDemand' | 'scope' | 'budget'> {
  knowledgeCalls: KnowledgeCall[];
}

/** A file that a job has left in its folder. */
export interface OutputFile {
  /** The path within the folder of its job, with "/" between the names. */
  name: string;
  size: number;
  /** ISO 8601. */
  mtime: string;
}
