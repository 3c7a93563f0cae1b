import { setTimeout as sleep } from 'node:timers/promises';
import { normalizeError } from '../logs/index.ts';
import { noteFailedPrograms } from '../verification/record.ts';
import { failure } from './failure.ts';
import { probe } from './readiness.ts';
import type { Run } from './records.ts';
import { announce } from './status.ts';

/** Longer than this nobody waits to hear that programs are well. */
const PATIENCE_MS = 1000;
const LONG_SILENCE_MS = 30_000;

interface Health {
  /** The question that is still open. */
  asked: ReturnType<typeof probe> | null;
  /** The last one was never answered. */
  wasSilent: boolean;
}

const healths = new WeakMap<Run, Health>();

/**
 * Whether running programs have to be replaced. One that says nothing for a moment has much to do; only after a long
 * silence nobody counts on it any more.
 */
export async function isIll(run: Run): Promise<boolean> {
  const primary = run.residents.get(run.runtime.primary ?? '');
  const { type, path = '' } = primary?.declaration.readiness ?? { type: 'none' };
  if (!primary?.port || type !== 'http') return false;
  const health = healths.get(run) ?? { asked: null, wasSilent: false };
  healths.set(run, health);
  health.asked ??= probe(primary.port.baseUrl, path, AbortSignal.timeout(LONG_SILENCE_MS)).then(answer => {
    health.asked = null;
    health.wasSilent = answer === 'silent';
    return answer;
  });
  const answer = await Promise.race([health.asked, sleep(PATIENCE_MS, 'busy', { ref: false })]);
  if (answer === 'well' || (answer === 'busy' && !health.wasSilent)) return false;

  const { id } = primary.declaration;
  const context = { code: 'STALE_RUNNING_PROCESS', componentId: id, runId: run.id, retryable: true };
  const reason = normalizeError(failure('STALE_RUNNING_PROCESS', 'ill'), context);
  Object.assign(primary, reason);
  Object.assign(run, reason);
  noteFailedPrograms(run.job.id, 'runtime_unhealthy');
  announce(run);
  return true;
}
