/*
 * Reads each workflow of an app into a record that stands on its own. Names and order come from
 * `workflowsOf`, the rest from the job behind each entry and its steps.
 */
import { getJob } from '../../../models/job.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workflowsOf } from './list.ts';
import { portableSteps, type WrittenStep } from './steps.ts';

/** All that a workflow consists of, from which it can be made again. */
export interface WorkflowSnapshot {
  alias: string;
  title: string;
  description: string;
  sourceJobId: string | null;
  isDefault: boolean;
  agent: string | null;
  plandeckId: string | null;
  steps: WrittenStep[];
}

export function readWorkflowSnapshots(app: Job): WorkflowSnapshot[] {
  return workflowsOf(app).map(({ alias, title, jobId, sourceJobId, isDefault }) => {
    // The job may be gone: the description is then empty, and agent and plandeck are null.
    const job = getJob(jobId);
    return {
      alias,
      title,
      description: job?.description ?? '',
      sourceJobId,
      isDefault,
      agent: job?.agent || null,
      plandeckId: job?.plandeck_id || null,
      steps: portableSteps(getStepsForJob(jobId)),
    };
  });
}
