import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { ChatAgent, ChatEvents } from '../../../server/shared/records/chat.ts';
import type { Job } from '../../../server/shared/records/jobs.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { api, isMissing } from '../api/index.ts';
import type { JobFields } from '../api/jobs.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';
import { agentName, formerNames } from '../names/agents.ts';
import { makeWholeJob, type NewStep } from './newJob.ts';

/** The agents of all connected runtimes and the user's jobs, as every screen offers them. */
export const useBoardStore = defineStore('board', () => {
  const agents = ref<ChatAgent[]>([]);
  const jobs = ref<Job[]>([]);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  const areJobsRead = ref(false);
  /** Why the agents could not be read; empty when they could. */
  const failure = ref('');
  const jobsFailure = ref('');
  /** A job that another screen wants to be shown; the board takes it and empties it. */
  const pendingJobNavigation = ref<{ jobId: string; view?: 'history' | 'timeline' } | null>(null);

  const readAgents = sharedRead(api.getAgents, answer => {
    agents.value = answer.agents ?? [];
    Object.assign(formerNames, answer.former);
    isRead.value = true;
    failure.value = '';
  });
  const readJobs = sharedRead(api.getJobs, answer => {
    jobs.value = answer.jobs ?? [];
    areJobsRead.value = true;
    jobsFailure.value = '';
  });

  // A failed read keeps the old list.
  const fetchAgents = () =>
    readAgents().catch(error => {
      failure.value = (error as Error).message;
    });
  const fetchJobs = () =>
    readJobs().catch(error => {
      jobsFailure.value = (error as Error).message;
    });
  const fetchAll = () => Promise.all([fetchAgents(), fetchJobs()]);

  function forgetJob(id: string): void {
    jobs.value = jobs.value.filter(job => job.id !== id);
  }

  // Failures of these are the caller's to tell.

  /** Makes a job with all its steps, or none; answers its id. */
  async function createWholeJob(fields: JobFields, steps: NewStep[]): Promise<string> {
    const id = await makeWholeJob(fields, steps);
    await fetchJobs();
    return id;
  }

  async function updateJob(id: string, fields: JobFields): Promise<void> {
    await api.updateJob(id, fields);
    await fetchJobs();
  }

  async function deleteJob(id: string): Promise<void> {
    try {
      await api.deleteJob(id);
    } catch (error) {
      // Somebody else was faster.
      if (!isMissing(error)) throw error;
    }
    forgetJob(id);
  }

  /** The live events tell what becomes of the run. */
  const startWorkflow = api.startWorkflow;

  async function setStatus(jobId: string, status: string): Promise<void> {
    if (!(await readJobs.settled())) return;
    const job = jobs.value.find(({ id }) => id === jobId);
    if (job) job.status = status;
  }

  const { connectSSE, cleanupSSE } = liveConnection(() =>
    sseBus.follow({
      agent_created: fetchAgents,
      agent_updated: fetchAgents,
      adapter_connected: fetchAgents,
      adapter_disconnected: fetchAgents,
      agent_deleted: async ({ id, pureId }: { id: string; pureId: string }) => {
        if (!(await readAgents.settled())) return;
        formerNames[pureId] = agentName(agents.value, pureId);
        agents.value = agents.value.filter(agent => agent.id !== id && !isSameAgent(agent.id, pureId));
      },
      agent_status: async ({ agentId, status }: ChatEvents['agent_status']) => {
        if (!(await readAgents.settled())) return;
        const agent = agents.value.find(({ id }) => isSameAgent(id, agentId));
        if (!agent) return;
        agent.status = status.startsWith('compacting') ? 'busy' : status;
        agent.connected = true;
      },
      job_created: fetchJobs,
      job_deleted: ({ id }) => {
        forgetJob(id);
        void fetchJobs();
      },
      job_updated: ({ jobId, status, definitionUpdated }) => {
        if (definitionUpdated) void fetchJobs();
        else if (status) void setStatus(jobId, status);
      },
      step_updated: ({ jobId, status }) => {
        // Steps come and go while their job rests; a run only changes their state.
        const isResting = jobs.value.some(({ id, status }) => id === jobId && status !== 'in-progress');
        if (isResting && (status === 'pending' || status === 'deleted')) void fetchJobs();
      },
      workflow_started: ({ jobId }) => void setStatus(jobId, 'in-progress'),
      // The list also tells how the last run of each job has ended.
      workflow_completed: fetchJobs,
      workflow_error: fetchJobs,
    }),
  );

  return {
    agents,
    jobs,
    isRead,
    areJobsRead,
    failure,
    jobsFailure,
    pendingJobNavigation,
    fetchAll,
    fetchJobs,
    createWholeJob,
    updateJob,
    deleteJob,
    startWorkflow,
    connectSSE,
    cleanupSSE,
  };
});
