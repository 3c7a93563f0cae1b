// Business tables: what a business keeps of its work, in rows whose select fields say how far each has come.

import type { PublicReplica, WaitingState } from './twinReplica.ts';

/** What only tables of a business have that a team shares. */
interface TeamMarks {
  scope?: 'team';
  teamTwinId?: string;
  logicalKey?: string;
}

export type FieldType = 'text' | 'number' | 'select' | 'date' | 'file' | 'relation';

/** One state that a row can be in. The order of a field's options is the way that work normally takes. */
export interface SelectOption {
  value: string;
  meaning?: string;
  /** Beside that way: sent back, on hold, discarded. */
  branch?: true;
  /** Work ends here. */
  terminal?: true;
}

export interface TableField extends TeamMarks {
  id: string;
  table_id: string;
  name: string;
  type: FieldType;
  /** JSON of the options as they are stored. */
  options_json?: string | null;
  /** Null for all but select fields. */
  options: SelectOption[] | null;
  /** The table whose rows a relation field names. */
  ref_table_id: string | null;
  refTableKey?: string | null;
  /** New rows must have a value. */
  required: boolean;
  sort: number;
  created_at?: string;
  /** Names it across versions of a business package, like those of tables and of the map. */
  logical_key?: string | null;
}

export interface BusinessTable extends TeamMarks {
  id: string;
  /** Where it was made; the node may be gone, as tables belong to the business. */
  node_id: string;
  business_id: string | null;
  name: string;
  icon: string | null;
  sort: number;
  created_at?: string;
  updated_at?: string;
  logical_key?: string | null;
  fields: TableField[];
  row_count: number;
  syncStatus?: PublicReplica['syncStatus'];
}

export type FieldValue = string | number | SharedFile | null;

/** What a team's row holds of a file, which the company keeps. */
export interface SharedFile {
  artifactId: string;
  sha256: string;
  name: string | null;
}

/** What a row holds, by field id. Null is the same as nothing. */
export type RowValues = Record<string, FieldValue>;

export interface TableRow extends TeamMarks {
  id: string;
  table_id: string;
  /** JSON of the values. */
  values_json?: string;
  values: RowValues;
  /** What the files are called that the user has uploaded, by the path that the row holds. */
  file_names?: Record<string, string>;
  /** `user`, or `agent:` and the agent's id. */
  created_by: string | null;
  updated_by: string | null;
  created_at: string;
  updated_at: string;
  /** Only a team's rows have these. What waits to go out, or was refused, is in the values alone. */
  confirmedValues?: RowValues;
  version?: number;
  syncStatus?: WaitingState['status'] | 'synced';
  syncError?: string | null;
  /** The fields for which the user has a value that a colleague was faster with. */
  lateFields?: string[];
  pendingDelete?: boolean;
  /** Only of those that are asked for as the team has them. */
  isDeleted?: boolean;
}

/** How many rows a table has, and how many are in each state of its select fields, by field id. */
export interface TableCounts {
  total: number;
  selects: Record<string, { name: string; counts: Record<string, number> }>;
}

/** A field as it is asked for. */
export interface FieldSpec {
  name: string;
  type?: string | null;
  options?: unknown;
  refTableId?: string | null;
  required?: unknown;
}

/** A field of a whole table that is saved; one that is there already is named by its id. */
export type SavedField = FieldSpec & {
  id?: string | null;
  /** Old names of options and the new ones; the rows follow. */
  renamedOptions?: Record<string, string> | null;
};

/** A change of a table, told with these members in this order: agents read it as it is. */
export interface TableChange {
  tableId: string | null;
  tableName: string | null;
  nodeId: string | null;
  nodeName: string | null;
  action: 'row_created' | 'row_updated' | 'row_deleted' | 'row_transition' | 'table_changed';
  actor: string;
  rowId?: string;
  /** What was written, as it was asked for, by field id, */
  fieldValues?: Record<string, unknown>;
  /** and by the names of the fields. */
  values?: Record<string, unknown>;
  /** What stood in these fields before. */
  previousFieldValues?: Record<string, unknown>;
}

/** What names a table, and so keeps it from being deleted. */
export interface TableReferences {
  contracts: { nodeId: string; nodeName: string; kinds: ('consumes' | 'produces')[] }[];
  hooks: { id: string; agentId: string; origin: string }[];
  relationFields: { id: string; name: string; table_id: string; table_name: string; node_id: string }[];
}

export interface TableEvents {
  table_updated: TableChange;
  /** A job has run for each of some rows. */
  table_batch_done: {
    batchId: string;
    tableId: string;
    jobId: string;
    total: number;
    done: number;
    failed: number;
    failedRows: string[];
    failures?: { rowId: string; reason: string }[];
    /** What the rows are called that failed or weren't begun, by id. */
    titles?: Record<string, string>;
    /** Present when the user has stopped the job: the rows that it had still to come to. */
    unstarted?: string[];
    aborted?: true;
  };
}
