// What the runs at a node of the business map know: it is put together when a run begins, and stays as it was then.

import type { KnowledgePolicy } from './map.ts';

type Reference = Pick<KnowledgePolicy, 'dataRefId' | 'kind' | 'refId' | 'alias'>;

/** A piece of knowledge that an agent was given, whole. */
export interface Citation {
  kind: 'kb' | 'library';
  dataRefId: string;
  refId: string;
  docId: string | null;
  libraryId: string | null;
  entryId: string | null;
  chunkId: string | null;
  sourcePath: string | null;
  /** The very text. */
  snippet: string;
  score: number | null;
  indexedAt: string | null;
  /** `sha256:` and the hash of the text. */
  contentHash: string;
  method: string;
}

export interface RequiredKnowledge extends Reference {
  query: string;
  status: 'ok' | 'empty' | 'error';
  /** What the agents read, the best first. */
  sources: Citation[];
  /** How much was found that had no room. */
  omittedCount: number;
  degraded: boolean;
  error: string | null;
}

export interface KnowledgeSnapshot {
  schemaVersion: 1;
  nodeId: string;
  businessId: string | null;
  /** `disabled`: the node says nothing about knowledge. */
  status: 'disabled' | 'ready' | 'error';
  createdAt: string;
  /** What every agent of the run reads. */
  promptBlock: string;
  policies: KnowledgePolicy[];
  required: RequiredKnowledge[];
  /** What the agents may look up, with the words that would be searched for now. */
  onDemand: (Reference & { query: string })[];
  /** Whether all agents of the run can look things up. */
  onDemandSupported: boolean;
  scope: { businessId: string | null; nodeId: string; onDemandRefs: string[] };
  budget: { contextLimit: number; knowledgeTokens: number; omittedCount: number };
  error: string | null;
  /** The run that it was put together for, when another one goes on in its place. */
  reusedFromExecutionId?: string;
}

/** What came of looking something up. */
export interface LookUpResult {
  success: boolean;
  status: 'ok' | 'empty' | 'error';
  sources: Citation[];
  /** For the agent to read. */
  text: string;
  error: string | null;
}
