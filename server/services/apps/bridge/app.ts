import { getJob } from '../../../models/job.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { isPublished } from '../authoring/line.ts';
import { faultInWords } from './faults.ts';

/** The app whose page asks, with what it may do now. */
export function askingApp(id: string): Job {
  const job = getJob(id);
  if (!isPublished(job)) throw faultInWords('NOT_FOUND', 'App not found');
  return job;
}
