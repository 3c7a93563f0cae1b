/** The programs that mini apps bring: this alone starts them, watches them and ends them. */
import type { ProgramStatus } from '../../../shared/records/appPrograms.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { invalidate } from '../verification/record.ts';
import { ensureRunning } from './ensure.ts';
import { isActive, runs } from './records.ts';
import { status } from './status.ts';
import { endRun, stop } from './stop.ts';

export { attempts as logAttempts, query as queryLogs } from '../logs/index.ts';
export { allowStart, awaitsUser, refuseUnasked } from './consent.ts';
export { ensureRunning, type ProgramWish, restart } from './ensure.ts';
export { runOneShot } from './oneShot.ts';
export { status } from './status.ts';
export { endAllRuns as shutdown, stop } from './stop.ts';

/** A page no longer needs the programs: they end with the last one, unless somebody else wants them to run. */
export async function release(job: Job, clientId?: string): Promise<ProgramStatus> {
  const run = runs.get(job.id);
  if (!run || !clientId) return status(job);
  run.clients.delete(clientId);
  const isNeeded = run.isHeld || run.clients.size > 0 || !run.wasLeased;
  return isNeeded || !['starting', 'running', 'stopping'].includes(run.status) ? status(job) : stop(job);
}

/** The next one who needs the programs gets them as the app declares them now. */
export function programsChanged(appId: string): void {
  outdateRun(appId);
  invalidate(appId, 'runtime_declaration_changed');
}

function outdateRun(appId: string): void {
  const run = runs.get(appId);
  if (run) run.needsRestart = true;
}

/**
 * The same programs are to know other values. Those that run start anew at once: a worker that nobody asks for anything
 * would keep a key that is no longer valid.
 */
export function renewPrograms(job: Job): void {
  outdateRun(job.id);
  const run = runs.get(job.id);
  if (run && isActive(run)) void ensureRunning(job);
}

/** What the app may no longer do must not go on. */
export async function permissionsChanged(job: Job): Promise<ProgramStatus> {
  const run = runs.get(job.id);
  invalidate(job.id, 'runtime_permission_changed');
  if (!run) return status(job);
  run.job = job;
  return isActive(run) ? stop(job) : status(job);
}

/** For an app that is gone. */
export function forgetPrograms(appId: string): void {
  const run = runs.get(appId);
  runs.delete(appId);
  if (run) void endRun(run);
}
