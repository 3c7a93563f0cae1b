import { atMost } from '../../../shared/atMost.ts';
import type { AppProcess } from '../../../shared/records/appRuntime.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { type ErrorContext, normalizeError } from '../logs/index.ts';
import { invalidate } from '../verification/record.ts';
import { failure, ProgramFailure } from './failure.ts';
import { createLaunchPlan } from './launch/index.ts';
import { launchProgram, type ProgramEnding, reasonOf } from './launchProgram.ts';
import { makeDataFolder } from './prepare.ts';
import { becomesReady } from './readiness.ts';
import { isEnding, isRequired, type Resident, type Run } from './records.ts';
import { announce } from './status.ts';

const MAX_WORKER_RESTARTS = 3;
const FIRST_RESTART_MS = 250;
/** After a program was ended, its last words have to get into the log. */
const FAREWELL_MS = 1000;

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

/** Starts a program that stays, and waits until it is ready. */
export async function startResident(run: Run, resident: Resident): Promise<void> {
  const { declaration, port } = resident;
  const { id } = declaration;
  resident.attempt += 1;
  Object.assign(resident, { status: 'starting', error: null, errorDetail: null, writer: null });
  announce(run);
  try {
    const { job, runtime, sharedDataDir, resources, ports } = run;
    const isPrimary = id === runtime.primary;
    const isOlderForm = !Array.isArray(
      (job.appMeta?.runtime as { processes?: unknown } | undefined)?.processes,
    );
    const componentDataDir = makeDataFolder(sharedDataDir, id);
    const context = {
      pkgDir: workspaceDir(job.id),
      runId: run.id,
      attempt: resident.attempt,
      sharedDataDir,
      componentDataDir,
      ...port,
      primary: isPrimary,
      namedPorts: ports,
      resources,
      ...(isOlderForm && { defaultCwd: workspaceDir(job.id) }),
    };
    const plan = createLaunchPlan({ job, runtime, component: declaration, context });
    const attempt = { appId: job.id, componentId: id, runId: run.id, attempt: resident.attempt };
    const launched = launchProgram(plan, attempt);
    Object.assign(resident, { program: launched.program, writer: launched.writer });
    resident.ended = launched.ended.then(ending => takeEnd(run, resident, ending));
    const cancelled = run.ending.signal;
    const waiting = { launched, dataDir: componentDataDir, baseUrl: port?.baseUrl, isPrimary, cancelled };
    const isReady = await becomesReady(declaration, waiting);
    if (!isReady || launched.program.hasEnded()) {
      await resident.ended;
      throw resident.errorDetail
        ? new ProgramFailure(resident.errorDetail.code, resident.error!, resident.errorDetail)
        : failure('PROCESS_EXIT', 'endedEarly');
    }
    Object.assign(resident, { status: 'running', error: null, errorDetail: null });
    if (run.status === 'running') Object.assign(run, { error: null, errorDetail: null });
    announce(run);
  } catch (error) {
    // A worker that has ended may already wait for its next start.
    if (resident.status !== 'restarting') {
      const { retryable = true } = error as Partial<ProgramFailure>;
      fail(run, resident, error, { retryable });
    }
    throw error;
  }
}

/** Notes why a program doesn't run. */
function fail(run: Run, resident: Resident, error: unknown, context: ErrorContext): void {
  const { code = 'START_FAILED', details } = error as Partial<ProgramFailure>;
  Object.assign(
    resident,
    { status: 'error' },
    normalizeError(error, {
      code,
      details,
      componentId: resident.declaration.id,
      runId: run.id,
      attempt: resident.attempt,
      logCursor: resident.writer?.cursor(),
      ...context,
    }),
  );
}

/** A program has ended: as it was told to, or it has to be started again, or the app can't go on. */
async function takeEnd(run: Run, resident: Resident, ending: ProgramEnding): Promise<void> {
  resident.program = null;
  if (resident.isStopping || isEnding(run)) {
    resident.status = 'stopped';
    announce(run);
    return;
  }
  const { code, signal, error } = ending;
  const { restart, kind } = resident.declaration;
  const mayRestart = kind === 'worker' && restart === 'bounded';
  const reason = error
    ? Object.assign(error, { code: 'SPAWN_FAILED' })
    : failure('PROCESS_EXIT', 'endedUnexpectedly', { reason: reasonOf(ending) });
  fail(run, resident, reason, { retryable: mayRestart, details: { code, signal } });
  const { errorDetail } = resident;
  Object.assign(run, { error: resident.error, errorDetail });
  invalidate(run.job.id, 'runtime_exited');
  announce(run);
  if (mayRestart && resident.restartCount < MAX_WORKER_RESTARTS) {
    resident.restartCount += 1;
    resident.status = 'restarting';
    const pause = FIRST_RESTART_MS * 2 ** (resident.restartCount - 1);
    resident.restartTimer = setTimeout(() => restartResident(run, resident), pause).unref();
  } else if (run.status !== 'starting') await giveUp(run, resident);
}

async function restartResident(run: Run, resident: Resident): Promise<void> {
  if (resident.isStopping || isEnding(run)) return;
  try {
    await startResident(run, resident);
  } catch {
    // It has ended again, and waits for the next time.
    if (resident.status === 'restarting') return;
    const { error, errorDetail } = resident;
    Object.assign(run, { error, errorDetail });
    await giveUp(run, resident);
  }
}

/** The app can't work without this program: the others end, too. */
async function giveUp(run: Run, resident: Resident): Promise<void> {
  if (isEnding(run) || run.status !== 'running' || !isRequired(run.runtime, resident.declaration)) return;
  run.status = 'error';
  await endResidents(run);
  announce(run);
}

export const endResidents = (run: Run): Promise<unknown> =>
  Promise.all([...run.residents.values()].map(endResident));

async function endResident(resident: Resident): Promise<void> {
  clearTimeout(resident.restartTimer);
  resident.isStopping = true;
  // Nobody should count on it any more.
  if (resident.status !== 'error') resident.status = 'stopped';
  if (!resident.program) return;
  await resident.program.stop();
  await atMost(FAREWELL_MS, resident.ended);
  resident.program = null;
}
