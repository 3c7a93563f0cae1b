import { getJob } from '../../../models/job.ts';
import { Lines } from '../../../shared/lines.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { refusal } from '../refusals.ts';

const lines = new Lines();

/** Runs what changes an app after whatever is changing it now: nobody sees or replaces half of a change. */
export const changeApp = <Result>(appId: string, work: () => Promise<Result>): Promise<Result> =>
  lines.run(appId, work);

export const isPublished = (job: Job | null): job is Job => Boolean(job?.appMeta?.published);

/** The app as it is now. */
export function publishedApp(id: string): Job {
  const job = getJob(id);
  if (!isPublished(job)) throw refusal('notFound', { status: 404 });
  return job;
}
