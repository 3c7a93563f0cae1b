import { readdirSync, readFileSync } from 'node:fs';
import { waitUntil } from './backend.ts';

const END_TIMEOUT_MS = 30_000;

/** The ids of all processes that a process has started, or that one of those has; on Linux alone. */
export function descendantsOf(pid: number): number[] {
  const children = readdirSync('/proc')
    .filter(name => /^\d+$/.test(name) && parentOf(name) === pid)
    .map(Number);
  return children.flatMap(child => [child, ...descendantsOf(child)]);
}

/** A process that has ended may keep its id until somebody asks for its exit code. */
export const hasEnded = (pid: number): boolean => Number.isNaN(parentOf(pid));

/** Ends a process and all that it has started; the last of them may still write. */
export async function endAll(pid: number): Promise<void> {
  const processes = [pid, ...descendantsOf(pid)];
  process.kill(pid, 'SIGKILL');
  await waitUntil(() => processes.every(hasEnded), END_TIMEOUT_MS);
}

export function parentOf(pid: number | string): number {
  try {
    const [, state, parent] = /\) (\w) (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? [];
    return state === 'Z' ? Number.NaN : Number(parent);
  } catch {
    return Number.NaN;
  }
}
