/*
 * Starts the staying programs of a run one by one on request, and ends them. Their state lives in
 * the records of `run.residents`, so `addResident` has to come before `startResident`. The end of
 * a program flows through `takeEnd` into `resident.ended`, which is awaited both when a start
 * fails early and when a program is stopped. Starts are announced here, but failures and stops
 * only change the record, and telling of them is left to the callers.
 */
import { atMost } from '../../../shared/atMost.ts';
import type { AppProcess } from '../../../shared/records/appRuntime.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { type ErrorContext, normalizeError } from '../logs/index.ts';
import { failure, ProgramFailure } from './failure.ts';
import { createLaunchPlan } from './launch/index.ts';
import { launchProgram, type ProgramEnding } from './launchProgram.ts';
import { makeDataFolder } from './prepare.ts';
import { becomesReady } from './readiness.ts';
import type { Resident, Run } from './records.ts';
import { announce } from './status.ts';

/** After a program was ended, its last words have to get into the log. */
const FAREWELL_MS = 1000;

/**
 * The port is looked up once, so the ports of the run must be reserved before. A second call with
 * the same id replaces the record in the map.
 */
export function addResident(run: Run, declaration: AppProcess): Resident {
  const resident: Resident = {
    declaration,
    status: 'stopped',
    attempt: 0,
    restartCount: 0,
    program: null,
    ended: Promise.resolve(),
    isStopping: false,
    port: declaration.port ? run.ports.get(declaration.port) : undefined,
    writer: null,
    error: null,
    errorDetail: null,
  };
  run.residents.set(declaration.id, resident);
  return resident;
}

/** Starts a program that stays, and waits until it is ready. `takeEnd` hears of its end, whenever that comes. */
export async function startResident(
  run: Run,
  resident: Resident,
  takeEnd: (ending: ProgramEnding) => Promise<void>,
): Promise<void> {
  // Counted before the launch, so that the log, the launch plan and a noted failure carry the same
  // number: the first start is attempt 1.
  resident.attempt += 1;
  Object.assign(resident, { status: 'starting', error: null, errorDetail: null, writer: null });
  announce(run);
  try {
    await launch(run, resident, takeEnd);
    Object.assign(resident, { status: 'running', error: null, errorDetail: null });
    // A program that comes back clears the error of a run that is already up. During the first
    // start the run is still starting, and `start` decides about its error.
    if (run.status === 'running') Object.assign(run, { error: null, errorDetail: null });
    announce(run);
  } catch (error) {
    // A worker that has ended may already wait for its next start.
    if (resident.status !== 'restarting') {
      const { retryable = true } = error as Partial<ProgramFailure>;
      // Has to come before `endResident`, which leaves the status `error` alone but would turn any
      // other into `stopped`.
      noteFailure(run, resident, error, { retryable });
      // It may be there all the same, and not be ready.
      await endResident(resident);
    }
    throw error;
  }
}

/**
 * Returns once the program is ready and still alive; otherwise it throws, with the program
 * possibly still running.
 */
async function launch(
  run: Run,
  resident: Resident,
  takeEnd: (ending: ProgramEnding) => Promise<void>,
): Promise<void> {
  const { job, runtime, sharedDataDir, resources, ports: namedPorts } = run;
  const { declaration: component, port, attempt } = resident;
  const pkgDir = workspaceDir(job.id);
  const declared = job.appMeta?.runtime as { processes?: unknown } | undefined;
  const componentDataDir = makeDataFolder(sharedDataDir, component.id);
  const primary = component.id === runtime.primary;
  const context = {
    ...{ pkgDir, runId: run.id, attempt, sharedDataDir, componentDataDir, primary, namedPorts, resources },
    ...port,
    // Apps from when each had one program know no other folder.
    ...(!Array.isArray(declared?.processes) && { defaultCwd: pkgDir }),
  };
  const plan = createLaunchPlan({ job, runtime, component, context });
  const launched = launchProgram(plan, { appId: job.id, componentId: component.id, runId: run.id, attempt });
  Object.assign(resident, { program: launched.program, writer: launched.writer });
  // `takeEnd` is chained on before the wait for readiness, so an end during that wait is dealt
  // with too.
  resident.ended = launched.ended.then(takeEnd);

  const waiting = { launched, dataDir: componentDataDir, baseUrl: port?.baseUrl, isPrimary: primary };
  const isReady = await becomesReady(component, { ...waiting, cancelled: run.ending.signal });
  // A program can end just after it was found ready, and readiness of type `none` is granted
  // without a look at it.
  if (isReady && !launched.program.hasEnded()) return;
  // Waits until `takeEnd` is through, since what it noted in the record gives the reason thrown
  // below. A timeout doesn't get here, as `becomesReady` throws it.
  await resident.ended;
  const { error, errorDetail } = resident;
  throw errorDetail
    ? new ProgramFailure(errorDetail.code, error!, errorDetail)
    : failure('PROCESS_EXIT', 'endedEarly');
}

/** Notes why a program doesn't run. */
export function noteFailure(run: Run, resident: Resident, error: unknown, context: ErrorContext): void {
  const { code = 'START_FAILED', details } = error as Partial<ProgramFailure>;
  const { declaration, attempt, writer } = resident;
  const place = { componentId: declaration.id, runId: run.id, attempt, logCursor: writer?.cursor() };
  // Later entries win, so `context` can override the code and the place.
  Object.assign(
    resident,
    { status: 'error' },
    normalizeError(error, { code, details, ...place, ...context }),
  );
}

export const endResidents = (run: Run): Promise<unknown> =>
  Promise.all([...run.residents.values()].map(endResident));

/**
 * Can be called again: without a program it only clears the timer and sets the flags.
 */
async function endResident(resident: Resident): Promise<void> {
  // A restart that is still waiting would otherwise bring the program back after the stop.
  clearTimeout(resident.restartTimer);
  resident.isStopping = true;
  // Nobody should count on it any more.
  if (resident.status !== 'error') resident.status = 'stopped';
  if (!resident.program) return;
  await resident.program.stop();
  await atMost(FAREWELL_MS, resident.ended);
  // Let go only after the waiting, so that until then `isActive` can still see a program that
  // hasn't ended.
  resident.program = null;
}
