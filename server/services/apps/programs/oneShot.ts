/*
 * Runs a one-shot program of an app and answers only if it ended with the expected code in time;
 * other endings are thrown with the details of the run. The way leads through the check of the
 * declaration, the data folders and the launch plan to the launch, after which a timer runs
 * against the program's end. It reads `runs` for the ports of residents, but adds nothing there.
 */
import { randomUUID } from 'node:crypto';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { dataDir } from '../files/folders.ts';
import { normalizeError } from '../logs/index.ts';
import { normalizeRuntime } from '../manifest/index.ts';
import { failure, ProgramFailure } from './failure.ts';
import { createLaunchPlan } from './launch/index.ts';
import { launchProgram, reasonOf } from './launchProgram.ts';
import { checkForLaunch, findResources, makeDataFolder } from './prepare.ts';
import { runs } from './records.ts';

const DEFAULT_PATIENCE_MS = 30_000;

interface OneShotOptions {
  /** Where its data goes, if not to those of the app. */
  dataDir?: string;
  timeoutMs?: unknown;
  expectedExitCode?: number;
}

export interface OneShotResult {
  status: 'passed';
  runId: string;
  attempt: number;
  exitCode: number;
  logCursor: number;
}

/** Runs a program of an app to its end, once. It can reach those that run. */
export async function runOneShot(
  job: Job,
  componentId: string,
  options: OneShotOptions = {},
): Promise<OneShotResult> {
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const component = runtime?.processes.find(({ id, kind }) => id === componentId && kind === 'one-shot');
  if (!runtime || !component) throw failure('ONE_SHOT_NOT_FOUND', 'noOneShot');
  await checkForLaunch(job, runtime);
  const runId = randomUUID();
  const sharedDataDir = makeDataFolder(options.dataDir ?? dataDir(job.id));
  // Only residents that are running count, so that the one-shot program isn't given the port of
  // one that is still starting or has failed.
  const running = [...(runs.get(job.id)?.residents.values() ?? [])].filter(
    ({ status }) => status === 'running',
  );
  const context = {
    pkgDir: workspaceDir(job.id),
    runId,
    attempt: 1,
    sharedDataDir,
    componentDataDir: makeDataFolder(sharedDataDir, componentId),
    namedPorts: new Map(
      running.flatMap(({ port, declaration }) =>
        port && declaration.port ? [[declaration.port, port]] : [],
      ),
    ),
    resources: findResources(job, runtime),
  };
  const plan = createLaunchPlan({ job, runtime, component, context });
  const { program, writer, ended } = launchProgram(plan, { appId: job.id, componentId, runId, attempt: 1 });

  let isLate = false;
  // The timer only asks the program to stop. The result still comes through `ended`, so the log is
  // finished before a timeout is reported. It is unreferenced so as not to keep the backend alive.
  const timer = setTimeout(() => {
    isLate = true;
    void program.stop();
  }, patience(options.timeoutMs)).unref();
  const ending = await ended;
  clearTimeout(timer);
  const { code, signal, error } = ending;
  const { expectedExitCode = 0 } = options;
  // Lateness counts even if the program answers the stop with the expected code.
  if (!isLate && !error && code === expectedExitCode) {
    return { status: 'passed', runId, attempt: 1, exitCode: code, logCursor: writer.cursor() };
  }
  const details = { code, signal };
  // Lateness is asked first, because a stopped program also has a code or signal that would look
  // like a failure of its own.
  const reason = isLate
    ? failure('ONE_SHOT_TIMEOUT', 'oneShotTimeout')
    : error
      ? new ProgramFailure('SPAWN_FAILED', normalizeError(error).error)
      : failure('ONE_SHOT_FAILED', 'oneShotFailed', { reason: reasonOf(ending) });
  const facts = { code: reason.code, componentId, runId, attempt: 1, logCursor: writer.cursor(), details };
  throw Object.assign(reason, normalizeError(reason, facts).errorDetail);
}

/**
 * Numbers are held between one second and two minutes: 500 becomes 1000 and 600000 becomes 120000.
 * Anything else, such as '5000' as text or NaN, gives the default.
 */
const patience = (timeoutMs: unknown): number =>
  typeof timeoutMs === 'number' && Number.isFinite(timeoutMs)
    ? Math.min(Math.max(timeoutMs, 1000), 120_000)
    : DEFAULT_PATIENCE_MS;
