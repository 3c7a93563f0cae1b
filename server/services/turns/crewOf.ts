import { getJob } from '../../models/job.ts';

/** What a crew's job has its members say stands in the crew's chat. */
export const crewOfJob = (jobId: string | null | undefined): string | null =>
  (jobId && getJob(jobId)?.crewId) || null;
