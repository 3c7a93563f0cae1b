/*
 * Brings up the services and workers of an app as one run, and records how that went. `beginRun`
 * hands back the run while `start` still works on it; whatever `start` throws goes to
 * `takeFailure`, so `run.start` settles after success and failure alike. All of them write to the
 * same `Run`, whose `ending` signal is how a stop from outside reaches the start.
 */
import { randomUUID } from 'node:crypto';
import type { AppRuntime } from '../../../shared/records/appRuntime.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { dataDir } from '../files/folders.ts';
import { normalizeError } from '../logs/index.ts';
import { noteFailedPrograms } from '../verification/record.ts';
import { failure, ProgramFailure } from './failure.ts';
import { checkForLaunch, findResources, makeDataFolder, reservePorts } from './prepare.ts';
import { isEnding, isRequired, type Run, runs, type Users } from './records.ts';
import { addResident, endResidents } from './residents.ts';
import { announce } from './status.ts';
import { startWatched } from './watch.ts';

/** Starts all programs of an app that stay, for those who need them. */
export function beginRun(job: Job, runtime: AppRuntime, users: Users): Run {
  const run: Run = {
    id: randomUUID(),
    job,
    runtime,
    status: 'starting',
    begunAt: Date.now(),
    ...users,
    wasLeased: users.clients.size > 0,
    startedAt: null,
    start: Promise.resolve(),
    ending: new AbortController(),
    end: null,
    needsRestart: false,
    residents: new Map(),
    availability: null,
    sharedDataDir: '',
    resources: new Map(),
    ports: new Map(),
    error: null,
    errorDetail: null,
  };
  // Entered before anything is awaited, so that whoever asks next finds this run. It takes the
  // place of an earlier one of the same app.
  runs.set(job.id, run);
  announce(run);
  run.start = start(run).catch(error => takeFailure(run, error));
  return run;
}

async function start(run: Run): Promise<void> {
  const { job, runtime } = run;
  run.availability = await checkForLaunch(job, runtime);
  run.sharedDataDir = makeDataFolder(dataDir(job.id));
  run.resources = findResources(job, runtime);
  // Reserved last, because the ports are free again once this returns and others could take them.
  // `addResident` reads them from the run.
  run.ports = await reservePorts(runtime);

  const staying = runtime.processes.filter(({ kind }) => kind === 'service' || kind === 'worker');
  const isPrimary = ({ id }: { id: string }) => id === runtime.primary;
  // The primary may rely on all others.
  for (const declaration of [...staying.filter(each => !isPrimary(each)), ...staying.filter(isPrimary)]) {
    // Asked before each program, or a stop that came while one was starting would still launch the
    // next.
    refuseCancelled(run);
    await startWatched(run, addResident(run, declaration)).catch(error => {
      // The failure of an optional program stays in its record and the loop goes on. If the run is
      // being ended, any failure stops the loop.
      if (isEnding(run) || isRequired(runtime, declaration)) throw error;
    });
  }
  refuseCancelled(run);
  // One may have ended while the others started.
  const fallen = [...run.residents.values()].find(
    ({ status, declaration }) => status === 'error' && isRequired(runtime, declaration),
  );
  // The failure is thrown anew from the record, as its start had succeeded and nobody else would
  // report it.
  if (fallen) throw new ProgramFailure(fallen.errorDetail!.code, fallen.error!, fallen.errorDetail!);
  Object.assign(run, {
    status: 'running',
    startedAt: new Date().toISOString(),
    error: null,
    errorDetail: null,
  });
  announce(run);
}

function refuseCancelled(run: Run): void {
  if (isEnding(run)) throw failure('START_CANCELLED', 'cancelled');
}

async function takeFailure(run: Run, error: unknown): Promise<void> {
  // Programs that were already ready are stopped as well: if the third of three fails, the first
  // two don't stay behind.
  await endResidents(run);
  // Whoever stops it says how it ends.
  if (isEnding(run)) return;
  noteFailedPrograms(run.job.id, 'runtime_start_failed');
  // Errors without a code of their own become START_FAILED. Unlike in `startResident`, a failure
  // counts as not retryable unless it says otherwise.
  const { code = 'START_FAILED', retryable = false, details } = error as Partial<ProgramFailure>;
  Object.assign(run, { status: 'error' }, normalizeError(error, { code, retryable, details, runId: run.id }));
  announce(run);
}
