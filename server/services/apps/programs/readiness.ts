import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { untilReady } from '../../../shared/programs/program.ts';
import type { AppProcess } from '../../../shared/records/appRuntime.ts';
import { failure } from './failure.ts';
import type { Launched } from './launchProgram.ts';

const PATIENCE_MS = 30_000;
const PROBE_MS = 1000;
const LONGEST_PAUSE_MS = 100;

interface Waiting {
  launched: Launched;
  /** Holds the files by which a program says that it is ready. */
  dataDir: string;
  baseUrl?: string;
  isPrimary: boolean;
  cancelled: AbortSignal;
}

/** Waits until a program is ready by its own account. Answers whether it is, and not that it has ended before. */
export async function becomesReady(component: AppProcess, waiting: Waiting): Promise<boolean> {
  const { launched, dataDir, baseUrl, isPrimary, cancelled } = waiting;
  const { program, printed } = launched;
  const { type, path = '', contains = '', timeoutMs = PATIENCE_MS } = component.readiness;
  if (type === 'none') return true;
  if (type === 'spawn') return program.process.pid !== undefined;
  const isReady = async () => {
    if (cancelled.aborted) throw failure('START_CANCELLED', 'cancelled');
    if (type === 'stdout') return printed().includes(contains);
    if (type === 'file') return existsSync(join(dataDir, path));
    const answer =
      baseUrl && (await probe(baseUrl, path, AbortSignal.any([cancelled, AbortSignal.timeout(PROBE_MS)])));
    return answer === 'well';
  };
  const outcome = await untilReady(program, isReady, timeoutMs, LONGEST_PAUSE_MS);
  if (outcome !== 'timed out') return outcome === 'ready';
  const facts = { retryable: true };
  throw isPrimary && type === 'http'
    ? failure('READINESS_TIMEOUT', 'healthTimeout', { path }, facts)
    : failure('READINESS_TIMEOUT', 'readinessTimeout', { id: component.id }, facts);
}

/** What a program says of itself: nothing may only mean that it has much to do. */
export async function probe(
  baseUrl: string,
  path: string,
  signal: AbortSignal,
): Promise<'well' | 'ill' | 'silent'> {
  try {
    // A program that answers one connection at a time must not be kept on this one.
    const headers = { Connection: 'close' };
    const response = await fetch(new URL(path, baseUrl), { headers, redirect: 'manual', signal });
    await response.body?.cancel();
    return response.ok ? 'well' : 'ill';
  } catch {
    return signal.aborted ? 'silent' : 'ill';
  }
}
