import { systemState } from '../../../lifecycle/systemState.ts';
import { noteFailedPrograms } from '../verification/record.ts';
import { failure } from './failure.ts';
import { type ProgramEnding, reasonOf } from './launchProgram.ts';
import { isEnding, isRequired, type Resident, type Run } from './records.ts';
import { endResidents, noteFailure, startResident } from './residents.ts';
import { announce } from './status.ts';

const MAX_WORKER_RESTARTS = 3;
const FIRST_RESTART_MS = 250;

/** Starts a program that stays, and from then on sees to what its end means for the app. */
export const startWatched = (run: Run, resident: Resident): Promise<void> =>
  startResident(run, resident, ending => takeEnd(run, resident, ending));

/** A program has ended: as it was told to, or it has to be started again, or the app can't go on. */
async function takeEnd(run: Run, resident: Resident, ending: ProgramEnding): Promise<void> {
  resident.program = null;
  if (resident.isStopping || isEnding(run)) {
    announce(run);
    return;
  }
  const { code, signal, error } = ending;
  const { restart, kind } = resident.declaration;
  const mayRestart = kind === 'worker' && restart === 'bounded';
  const reason = error
    ? Object.assign(error, { code: 'SPAWN_FAILED' })
    : failure('PROCESS_EXIT', 'endedUnexpectedly', { reason: reasonOf(ending) });
  noteFailure(run, resident, reason, { retryable: mayRestart, details: { code, signal } });
  Object.assign(run, { error: resident.error, errorDetail: resident.errorDetail });
  // A system that ends the backend may end them at the same time.
  if (systemState.backend.status !== 'shutting_down') noteFailedPrograms(run.job.id, 'runtime_exited');
  announce(run);
  if (mayRestart && resident.restartCount < MAX_WORKER_RESTARTS) {
    resident.restartCount += 1;
    resident.status = 'restarting';
    const pause = FIRST_RESTART_MS * 2 ** (resident.restartCount - 1);
    resident.restartTimer = setTimeout(() => startAgain(run, resident), pause).unref();
  } else if (run.status !== 'starting') await giveUp(run, resident);
}

async function startAgain(run: Run, resident: Resident): Promise<void> {
  if (resident.isStopping || isEnding(run)) return;
  try {
    await startWatched(run, resident);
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
