import type { FieldType, SelectOption } from './tables.ts';

/** One version of the structure of a business, named by the hash of all that is in it. */
export interface ShellRelease {
  /** The same for all versions of one business. */
  shellId: string;
  version: string;
  definition: ShellDefinition;
  releaseId: string;
  [member: string]: unknown;
}

/** A business without anything of the computer that it was made on: all in it is named by keys that travel with it. */
export interface ShellDefinition {
  businesses?: ShellBusiness[];
  tables?: ShellTable[];
  dataRefs?: { key: string; kind: 'kb' | 'library'; name: string }[];
  capabilities?: ShellCapability[];
  links?: { key?: string; fromNodeKey: string; toNodeKey: string; label: string | null }[];
  externalDependencies?: Record<string, unknown>[];
  permissions?: Record<string, unknown>;
  minimumClientVersion?: string;
  verification?: Record<string, unknown>;
  views?: { key: string; [member: string]: unknown }[];
  migrations?: ShellMigration[];
  guide?: string;
  [member: string]: unknown;
}

export interface ShellBusiness {
  key: string;
  name: string;
  description: string | null;
  color: string | null;
  pipelines: ShellPipeline[];
}

export interface ShellPipeline {
  key: string;
  name: string;
  description: string | null;
  nodes: ShellNode[];
}

export interface ShellNode {
  key: string;
  name: string;
  description: string | null;
  executionMode: 'manual' | null;
  contract: {
    consumes: { tableKey: string; state?: string }[];
    produces: { tableKey: string }[];
    dismissed: { kind: 'consumes' | 'produces'; tableKey: string; state?: string }[];
  };
  knowledge: { dataRefKey: string; mode: 'required' | 'on_demand'; query: string | null }[];
}

export interface ShellTable {
  key: string;
  businessKey: string;
  name: string;
  icon: string | null;
  /** Only of a table that was made at a node of the business. */
  nodeKey?: string;
  fields: ShellField[];
}

export interface ShellField {
  key: string;
  name: string;
  type: FieldType;
  options: (SelectOption | string)[] | null;
  refTableKey: string | null;
  required: boolean;
}

/** What can work at a node; each device has its own agents and jobs for it. */
export interface ShellCapability {
  key: string;
  kind: 'agent' | 'workflow' | 'app' | 'hook';
  name: string;
  nodeKey: string;
  config?: {
    /** By table key; fields are named by their keys, and `$text` is all that the work has answered. */
    tables: Record<string, { inputMapping: Record<string, string>; outputMapping: Record<string, string> }>;
  };
}

/** How rows get their values in a new version. */
export interface ShellMigration {
  fromReleaseId?: string;
  fromVersion?: string;
  rules: MigrationRule[];
}

export interface MigrationRule {
  op?: string;
  tableKey: string;
  fromFieldKey: string;
  toFieldKey: string;
  overwrite?: boolean;
}

/** What would become of a team's business with another release. */
export interface UpgradePreview {
  shellId: string;
  fromReleaseId: string;
  toReleaseId: string;
  fromVersion: string;
  toVersion: string;
  changes: UpgradeChange[];
  issues: UpgradeIssue[];
  migrations: (MigrationRule & {
    rows: { rowKey: string; baseVersion: number; values: Record<string, unknown> }[];
  })[];
  compatible: boolean;
}

export interface UpgradeChange {
  type: 'added' | 'removed' | 'changed';
  objectType: 'business' | 'node' | 'table' | 'capability' | 'view' | 'field';
  key: string;
  /** Only of fields. */
  tableKey?: string;
  before?: object;
  after?: object;
}

export interface UpgradeIssue {
  code: string;
  /** Whether it keeps the business from the release. */
  blocking: boolean;
  [member: string]: unknown;
}
