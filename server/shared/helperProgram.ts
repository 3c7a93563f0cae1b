import { type ChildProcess, fork } from 'node:child_process';
import { programFile } from '../config.ts';
import { endWithBackend } from './childProcess.ts';

/** Starts a program of the backend's own in a process of its own; `source` is its file below `server/`. */
export function startHelperProgram(
  source: string,
  args: string[] = [],
  { maxHeapMb }: { maxHeapMb?: number } = {},
): ChildProcess {
  const child = fork(programFile(source), args, {
    execArgv: maxHeapMb ? [`--max-old-space-size=${maxHeapMb}`] : [],
    // Numbers in their own form: as JSON, a vector would be five times as long.
    serialization: 'advanced',
    env: { ...process.env, ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: '1' }) },
  });
  endWithBackend(child);
  return child;
}
