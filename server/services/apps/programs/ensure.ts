import { existsSync } from 'node:fs';
import { getJob } from '../../../models/job.ts';
import type { ProgramStatus } from '../../../shared/records/appPrograms.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { slowDisk } from '../disk/index.ts';
import { normalizeRuntime } from '../manifest/index.ts';
import { isIll } from './health.ts';
import { isActive, isEnding, type Run, runs, type Users } from './records.ts';
import { endResidents } from './residents.ts';
import { beginRun } from './start.ts';
import { status } from './status.ts';
import { endRun, stop } from './stop.ts';

/** Who needs the programs: a page, until it lets go of them, or somebody who stops them himself. */
export interface ProgramWish {
  clientId?: string;
  hold?: boolean;
  /** Other programs may have changed their files, of which nobody tells: then they start anew. */
  asStored?: boolean;
}

/**
 * Starts the programs of an app, unless they run and are what the app declares. However many ask at once, there is one
 * start, and it waits until the programs before it have ended.
 */
export async function ensureRunning(
  job: Job,
  { clientId, hold, asStored }: ProgramWish = {},
): Promise<ProgramStatus> {
  const users: Users = { clients: new Set(clientId ? [clientId] : []), isHeld: !clientId && hold === true };
  // It may be changed or deleted while others end.
  for (let current: Job | null = job; current; current = getJob(job.id)) {
    const runtime = normalizeRuntime(current.appMeta?.runtime);
    if (!runtime) return status(current);
    const run = runs.get(job.id);
    if (!run || isOver(run)) {
      await started(beginRun(current, runtime, users));
      return status(current);
    }
    if (run.status === 'error') await endResidents(run);
    else if (isEnding(run)) await endRun(run);
    else if (
      run.needsRestart ||
      (asStored && (await isOutdated(run))) ||
      (run.status === 'running' && (await isIll(run)))
    ) {
      // Who needed these needs those that come in their place.
      join(users, run);
      await endRun(run);
    } else {
      join(run, users);
      run.wasLeased ||= run.clients.size > 0;
      await started(run);
      return status(current);
    }
  }
  return status(job);
}

export async function restart(job: Job, wish?: ProgramWish): Promise<ProgramStatus> {
  await stop(job);
  return ensureRunning(job, wish);
}

async function isOutdated({ job, begunAt }: Run): Promise<boolean> {
  const folder = `${workspaceDir(job.id)}/runtime`;
  return existsSync(folder) && (await slowDisk.lastChange(folder)) > begunAt;
}

/** Waits for the end of a start, and of what has cancelled it. */
async function started(run: Run): Promise<void> {
  await run.start;
  if (isEnding(run)) await endRun(run);
}

const isOver = (run: Run): boolean => ['stopped', 'error'].includes(run.status) && !isActive(run);

function join(users: Users, others: Users): void {
  for (const client of others.clients) users.clients.add(client);
  users.isHeld ||= others.isHeld;
}
