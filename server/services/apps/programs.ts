import { t } from '../../i18n/index.ts';
import type { AppProcess } from '../../shared/records/appRuntime.ts';
import type { VerificationResult } from '../../shared/records/apps.ts';
import type { Job } from '../../shared/records/jobs.ts';
import { Refusal } from '../../shared/refusal.ts';
import { type ErrorDetail, normalizeError } from './logs/index.ts';
import { normalizeRuntime } from './manifest/index.ts';
import { invalidate } from './verification/record.ts';

/** How the programs of an app are. */
export interface ProgramStatus {
  appId: string;
  applicable: boolean;
  status: 'not_applicable' | 'stopped' | 'starting' | 'running' | 'stopping' | 'error';
  runId: string | null;
  primary: string | null;
  baseUrl: string | null;
  entryUrl: string | null;
  error: string | null;
  errorDetail: ErrorDetail | null;
  startedAt: string | null;
  platforms: string[];
  availability: null;
  components: object[];
}

/** The workbench can't start the programs of apps yet: none of them ever runs, and whoever wants one is told so. */
export function status(job: Job): ProgramStatus {
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const processes = runtime?.processes ?? [];
  return {
    appId: job.id,
    applicable: runtime !== null,
    status: runtime ? 'stopped' : 'not_applicable',
    runId: null,
    primary: runtime?.primary ?? null,
    baseUrl: null,
    entryUrl: null,
    error: null,
    errorDetail: null,
    startedAt: null,
    platforms: [...new Set(processes.flatMap(({ packages }) => Object.keys(packages ?? {})))],
    availability: null,
    components: processes.map(atRest),
  };
}

const atRest = ({ id, kind, profile, required }: AppProcess) => ({
  id,
  kind,
  profile,
  required: required !== false,
  status: kind === 'resource' ? 'available' : 'stopped',
  attempt: 0,
  restartCount: 0,
  port: null,
  baseUrl: null,
  error: null,
  errorDetail: null,
  logCursor: 0,
});

/** Who needs the programs: a page, until it lets go of them, or somebody who stops them himself. */
export interface ProgramWish {
  clientId?: string;
  hold?: boolean;
}

export async function ensureRunning(job: Job, _wish: ProgramWish = {}): Promise<ProgramStatus> {
  const resting = status(job);
  if (!resting.applicable) return resting;
  const failure = normalizeError(t('api.apps.programsUnavailable'), { code: 'RUNTIME_UNAVAILABLE' });
  return { ...resting, status: 'error', ...failure };
}

export const restart = ensureRunning;
export const release = async (job: Job, _clientId?: string): Promise<ProgramStatus> => status(job);
export const stop = async (job: Job): Promise<ProgramStatus> => status(job);

/** What runs has become another program, or may do other things. */
export const programsChanged = (appId: string): unknown => invalidate(appId, 'runtime_declaration_changed');

export async function permissionsChanged(job: Job): Promise<ProgramStatus> {
  invalidate(job.id, 'runtime_permission_changed');
  return status(job);
}

export { attempts as logAttempts, query as queryLogs } from './logs/index.ts';

interface VerifyWish {
  mode: 'local' | 'full';
  uiEvidence?: unknown;
  hold?: boolean;
}

/** Proves that the app works, for which its programs have to run. */
export async function verify(_job: Job, _wish: VerifyWish): Promise<VerificationResult> {
  throw new Refusal(400, t('api.apps.programsUnavailable'), { code: 'RUNTIME_UNAVAILABLE' });
}
