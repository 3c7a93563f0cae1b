import type { ChildProcess } from 'node:child_process';
import { programEnvironment, programFile } from '../../config.ts';
import { type Program, startProgram } from './program.ts';

interface HelperOptions {
  maxHeapMb?: number;
  /** All that it gets of an environment, in place of the backend's own. */
  env?: Record<string, string>;
  /** What it prints is kept for `lastWords` alone. */
  isQuiet?: boolean;
}

/** Starts a program of the backend's own in a process of its own; `source` is its file below `server/`. */
export const startHelperProgram = (
  source: string,
  args: string[] = [],
  options: HelperOptions = {},
): ChildProcess => startHelper(source, { ...options, args }).process;

export function startHelper(
  source: string,
  { args = [], maxHeapMb, env, isQuiet = false }: HelperOptions & { args?: string[] } = {},
): Program {
  const nodeOptions = maxHeapMb ? [`--max-old-space-size=${maxHeapMb}`] : [];
  return startProgram(process.execPath, [...nodeOptions, programFile(source), ...args], {
    stdio: isQuiet ? ['ignore', 'ignore', 'pipe', 'ipc'] : ['ignore', 'inherit', 'inherit', 'ipc'],
    keep: isQuiet ? ['stderr'] : [],
    // Numbers in their own form: as JSON, a vector would be five times as long.
    serialization: 'advanced',
    env: {
      ...(env ?? programEnvironment()),
      ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: '1' }),
    },
  });
}
