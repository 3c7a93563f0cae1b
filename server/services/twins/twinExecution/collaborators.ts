/*
 * Types alone: the table and job functions handed to team work from outside, so that it needn't
 * import those areas itself.
 */
import type { Failure } from '../../../shared/failed.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import type { BusinessTable, TableRow } from '../../../shared/records/tables.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';

type Values = Record<string, unknown>;

/** What team work needs of areas that know the team's businesses themselves. */
export interface Collaborators {
  tables: {
    getTable: (id: string) => BusinessTable | null;
    /**
     * Null has to be handled: a batch drops such an id, and beginWork begins nothing.
     */
    getRow: (id: string) => TableRow | null;
    listRows: (tableId: string, query: { filters?: Values | null; limit: number }) => TableRow[];
    updateRow: (id: string, values: Values, actor: string) => Promise<Partial<SentFact>>;
  };
  jobs: {
    /**
     * A refused start resolves to a Failure instead of an execution id, so success has to be
     * checked before waiting for the execution.
     */
    startWorkflow: (
      jobId: string,
      input: string,
      vars: Values | null,
      place: { nodeId?: string; tableId: string; rowId: string },
    ) => Promise<{ success: true; executionId: string } | Failure>;
    /** Until a job can be started. */
    waitForJob: (jobId: string) => Promise<void>;
    waitForExecution: (executionId: string) => Promise<JobExecution>;
    /**
     * Takes the id of the job, not of one execution.
     */
    cancelJob: (jobId: string) => Promise<unknown>;
  };
}
