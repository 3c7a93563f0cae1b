import type { Job } from '../../../shared/records/jobs.ts';
import { type Asking, declaredOf, effectiveGrants, webPermissionMode } from './effective.ts';
import { denied } from './refusals.ts';

/** Whether agents may read and operate its page. */
export function checkBrowser(job: Asking): void {
  if (!effectiveGrants(job).browser) throw denied('browser');
}

export function checkWebAction(job: Asking, id: string): void {
  if (webPermissionMode(job, id) !== 'deny') return;
  throw denied(declaredOf(job)[id] === true ? 'webActionDenied' : 'webActionUndeclared');
}

/** The libraries that the app may search; null for all of them. */
export const knowledgeScope = (job: Pick<Job, 'appMeta'>): string[] | null =>
  effectiveGrants(job).knowledge ? null : (job.appMeta?.containerLibraries ?? []);

/** The documents that it may search; null for all of them. */
export const knowledgeDocScope = (job: Pick<Job, 'appMeta'>): string[] | null =>
  effectiveGrants(job).knowledge ? null : (job.appMeta?.containerKbDocs ?? []);
