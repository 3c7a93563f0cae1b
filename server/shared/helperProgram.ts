import type { ChildProcess } from 'node:child_process';
import { programEnvironment, programFile } from '../config.ts';
import { startProgram } from './program.ts';

/** Starts a program of the backend's own in a process of its own; `source` is its file below `server/`. */
export function startHelperProgram(
  source: string,
  args: string[] = [],
  { maxHeapMb }: { maxHeapMb?: number } = {},
): ChildProcess {
  const nodeOptions = maxHeapMb ? [`--max-old-space-size=${maxHeapMb}`] : [];
  const helper = startProgram(process.execPath, [...nodeOptions, programFile(source), ...args], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    // Numbers in their own form: as JSON, a vector would be five times as long.
    serialization: 'advanced',
    env: { ...programEnvironment(), ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: '1' }) },
  });
  return helper.process;
}
