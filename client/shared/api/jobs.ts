import type {
  ExecutionSummary,
  Job,
  JobExecution,
  JobStep,
  StepSummary,
} from '../../../server/shared/records/jobs.ts';
import { PATIENT, request, url } from './request.ts';

/** The members that a job is made of or changed with; what is left out stays as it is. */
export type JobFields = Partial<
  Pick<
    Job,
    | 'id'
    | 'title'
    | 'description'
    | 'agent'
    | 'crewId'
    | 'type'
    | 'status'
    | 'scheduleType'
    | 'scheduleDays'
    | 'scheduleTimes'
  >
>;

/** As text: the transitions and the history. */
export type StepFields = Partial<
  Pick<
    JobStep,
    | 'title'
    | 'description'
    | 'agent'
    | 'stepType'
    | 'plandeckId'
    | 'stepOrder'
    | 'status'
    | 'output'
    | 'transitions'
  > & { history: string }
>;

/** Jobs, their steps and their runs. */
export const jobsApi = {
  getJobs: () => request<{ jobs?: Job[] }>('GET', '/api/jobs'),
  createJob: (fields: JobFields) => request<{ id: string }>('POST', '/api/jobs', fields),
  updateJob: (id: string, fields: JobFields) => request('PATCH', url`/api/jobs/${id}`, fields),
  deleteJob: (id: string) => request('DELETE', url`/api/jobs/${id}`),
  cancelJob: (id: string) => request('POST', url`/api/jobs/${id}/cancel`),

  /** Without what the steps have written in earlier runs. */
  getJobSteps: (jobId: string) =>
    request<{ steps?: StepSummary[] }>('GET', url`/api/jobs/${jobId}/steps?history=0`),
  getJobStep: (id: string) => request<{ step: JobStep }>('GET', url`/api/job-steps/${id}`),
  createJobStep: (jobId: string, fields: StepFields) =>
    request<{ id: string }>('POST', url`/api/jobs/${jobId}/steps`, fields),
  updateJobStep: (id: string, fields: StepFields) => request('PATCH', url`/api/job-steps/${id}`, fields),
  deleteJobStep: (id: string) => request('DELETE', url`/api/job-steps/${id}`),
  clearStepHistory: (id: string) => request('POST', url`/api/job-steps/${id}/clear-history`),

  getJobExecutions: (jobId: string) =>
    request<{ executions?: ExecutionSummary[] }>('GET', url`/api/jobs/${jobId}/executions?outputs=0`),
  getExecution: (id: string) => request<{ execution: JobExecution }>('GET', url`/api/executions/${id}`),
  deleteExecution: (id: string) => request('DELETE', url`/api/executions/${id}`),

  // These answer once an agent has its work, and before that a model may have to sum up a whole run.
  /** For a node of the business map, an agent there can take the result over. */
  startWorkflow: (
    jobId: string,
    userInput: string | null = null,
    at: { nodeId?: string; returnToAgentId?: string } = {},
  ) => request('POST', '/api/workflow/start', { jobId, userInput, ...at }, PATIENT),
  getWorkflowStatus: (jobId: string) =>
    request<{ status: string; currentStep: number }>('GET', url`/api/workflow/status?jobId=${jobId}`),
  retryStep: (jobId: string, stepId: string, note?: string) =>
    request('POST', '/api/workflow/retry-step', { jobId, stepId, note }, PATIENT),
  skipStep: (jobId: string, stepId: string) =>
    request('POST', '/api/workflow/skip-step', { jobId, stepId }, PATIENT),
  completeStep: (jobId: string, stepId: string) =>
    request('POST', '/api/workflow/complete-step', { jobId, stepId }, PATIENT),
};
