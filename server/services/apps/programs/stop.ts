import type { ProgramStatus } from '../../../shared/records/appPrograms.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { isActive, type Run, runs } from './records.ts';
import { endResidents } from './residents.ts';
import { announce, status } from './status.ts';

/** Ends the programs of an app, whoever needs them. */
export async function stop(job: Job): Promise<ProgramStatus> {
  const run = runs.get(job.id);
  if (run) await endRun(run);
  return status(job);
}

export function endRun(run: Run): Promise<void> {
  run.end ??= end(run);
  return run.end;
}

async function end(run: Run): Promise<void> {
  run.ending.abort();
  Object.assign(run, { status: 'stopping', clients: new Set(), isHeld: false });
  announce(run);
  await endResidents(run);
  // A start finds out by itself.
  await run.start;
  const rest = { error: null, errorDetail: null };
  for (const resident of run.residents.values()) Object.assign(resident, { status: 'stopped', ...rest });
  Object.assign(run, { status: 'stopped', startedAt: null, ...rest });
  announce(run);
}

/** All at once, as the end of the backend doesn't wait long. */
export const endAllRuns = (): Promise<unknown> =>
  Promise.all([...runs.values()].filter(isActive).map(endRun));
