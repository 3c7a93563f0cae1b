import { getAllJobs, getJob, shownTitle } from '../../../models/job.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { apiCall } from '../apiCall.ts';
import { textOf } from '../definition.ts';

/** The route itself waits a minute for the page: its own words say more than a time-out here. */
const OPENING_MS = 65_000;

export function requireApp(appId: unknown): Job {
  const id = textOf(appId);
  const job = getJob(id);
  if (job?.appMeta?.published) return job;
  const apps = getAllJobs().filter(({ appMeta }) => appMeta?.published);
  const known = apps.map(app => `${app.id} (${shownTitle(app)})`).join(', ');
  throw new Error(`Mini App not found: ${id}${known && `. There are: ${known}`}`);
}

/** Has the app opened in the workbench, and waits until it is. */
export async function openMiniApp(appId: string): Promise<unknown> {
  const path = `/api/apps/${encodeURIComponent(appId)}/open`;
  const { result } = await apiCall('POST', path, {}, OPENING_MS);
  return result;
}
