/*
 * Builds the picture of an app's programs that pages get, by joining what the manifest declares
 * with what the current run in `runs` holds. The declaration decides which components are listed
 * and the run fills in their live values, so an app without a run still gets a full answer.
 * `announce` sends that same picture for callers that have changed a run.
 */
import { broadcast } from '../../../events/sse.ts';
import type { ComponentStatus, ProgramStatus } from '../../../shared/records/appPrograms.ts';
import type { AppProcess } from '../../../shared/records/appRuntime.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { awaitsUser } from './consent.ts';
import { type Resident, type Run, runs } from './records.ts';

/** How the programs of an app are. */
export function status(job: Job): ProgramStatus {
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const processes = runtime?.processes ?? [];
  const run = runs.get(job.id);
  const primary = runtime?.primary ?? null;
  const answering = primary ? run?.residents.get(primary) : undefined;
  // The address counts only while the primary program is running, even if its port is already
  // known; `||` also turns the `false` of a failed comparison into null.
  const baseUrl = (answering?.status === 'running' && answering.port?.baseUrl) || null;
  return {
    appId: job.id,
    applicable: runtime !== null,
    ...(runtime && awaitsUser(job) && { awaitsUser: true as const }),
    status: runtime ? (run?.status ?? 'stopped') : 'not_applicable',
    runId: run?.id ?? null,
    primary,
    baseUrl,
    entryUrl: baseUrl && pageAt(job, baseUrl),
    error: run?.error ?? null,
    errorDetail: run?.errorDetail ?? null,
    startedAt: run?.startedAt ?? null,
    platforms: [...new Set(processes.flatMap(({ packages }) => Object.keys(packages ?? {})))],
    availability: run?.availability ?? null,
    components: processes.map(process => componentStatus(process, run?.residents.get(process.id))),
  };
}

/**
 * Takes what is fixed from the declaration and what changes from the resident, if there is one. A
 * missing `required` counts as true, and a resource without a resident is 'available', not
 * 'stopped'. The log cursor comes from the writer, else from the last error, else it is 0.
 */
function componentStatus(declared: AppProcess, resident?: Resident): ComponentStatus {
  const { id, kind, profile, required } = declared;
  return {
    id,
    kind,
    profile,
    required: required !== false,
    status: resident?.status ?? (kind === 'resource' ? 'available' : 'stopped'),
    attempt: resident?.attempt ?? 0,
    restartCount: resident?.restartCount ?? 0,
    port: resident?.port?.port ?? null,
    baseUrl: resident?.port?.baseUrl ?? null,
    error: resident?.error ?? null,
    errorDetail: resident?.errorDetail ?? null,
    logCursor: resident?.writer?.cursor() ?? resident?.errorDetail?.logCursor ?? 0,
  };
}

function pageAt({ appMeta }: Job, baseUrl: string): string | null {
  // Only a web page that the app's own runtime serves gets an address; an empty or missing entry
  // means the root of `baseUrl`.
  const ui = normalizeUi(appMeta?.ui, appMeta?.runtime);
  return ui?.type === 'web' && ui.source === 'runtime' ? new URL(ui.entry || '/', baseUrl).href : null;
}

/** Tells the pages how the programs are now, unless others have taken their place. */
export function announce(run: Run): void {
  // A run that is ending can get here after a newer one was stored for the same app. `status`
  // looks the run up again, so without this test the old run would announce the state of the new
  // one.
  if (runs.get(run.job.id) === run) broadcast('app_runtime_updated', status(run.job));
}
