import { triggersOfJob } from '../../models/jobExecutions.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { Hook } from '../../shared/records/hooks.ts';
import type { MailEvents } from '../../shared/records/mail.ts';
import { currentTrail, type Trail } from '../../shared/triggerTrail.ts';
import { isAboutRows } from './news.ts';
import { watchedNode } from './triggers.ts';

/**
 * Whether a trigger has brought an event about itself, through the job that it has started or the turn that it began, and
 * would go on so for ever. Rows and mails go from agent to agent and may come back: of them only its own are left out.
 */
export function isOwnDoing(hook: Hook, event: string, { triggers, isJob }: Trail): boolean {
  const isLatest = triggers.at(-1) === hook.id;
  if (event === 'mail_message_received') return isLatest;
  if (isAboutRows(event)) return isLatest && isJob && !watchedNode(hook);
  return triggers.includes(hook.id);
}

/** What has led to an event. */
export function trailOf(event: string, data: unknown): Trail {
  if (event === 'mail_message_received') {
    return { triggers: (data as MailEvents[typeof event]).triggers ?? [], isJob: false };
  }
  const { jobId, workflowJobId, status } = isRecord(data) ? data : {};
  const job = workflowJobId ?? jobId;
  // What the user changes in the job itself.
  if (!job || (event === 'job_updated' && !status)) return currentTrail();
  // A job tells its news also when nobody is at work on it, such as when its time is over.
  const triggers = triggersOfJob(String(job));
  return triggers.length > 0 ? { triggers, isJob: true } : currentTrail();
}
