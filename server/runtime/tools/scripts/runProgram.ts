import { type SpawnOptions, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { endGroup, endWithBackend } from '../../../shared/childProcess.ts';
import { augmentPath } from '../../../shared/pathEnv.ts';

const IS_WINDOWS = process.platform === 'win32';
/** More of an output is read, so that the program can go on, but not kept. */
const KEPT_BYTES = 64 * 1024;

export interface ProgramEnd {
  stdout: string;
  stderr: string;
  /** The exit code, or why the program never ran, such as `ENOENT`. */
  code: number | string | null;
  /** What ended a program that has no exit code. */
  killedBy: NodeJS.Signals | null;
}

/**
 * Runs a program to its end. Time-out and cancellation also end what it has started, and nobody waits for
 * outputs that something out of reach still holds.
 */
export async function runProgram(
  command: string,
  args: string[],
  { timeoutMs, signal, shell }: { timeoutMs: number; signal?: AbortSignal } & Pick<SpawnOptions, 'shell'>,
): Promise<ProgramEnd | 'cancelled' | 'timed out'> {
  await augmentPath();
  if (signal?.aborted) return 'cancelled';
  const child = spawn(command, args, {
    shell,
    detached: !IS_WINDOWS,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  endWithBackend(child, { group: true });
  const stdout = keep(child.stdout!);
  const stderr = keep(child.stderr!);

  const end = Promise.withResolvers<ProgramEnd | 'cancelled' | 'timed out'>();
  const settle = (code: ProgramEnd['code'], killedBy: NodeJS.Signals | null = null) =>
    end.resolve({ stdout: stdout(), stderr: stderr(), code, killedBy });
  child.once('error', (error: NodeJS.ErrnoException) => settle(error.code ?? null));
  child.once('close', settle);
  const stop = (reason: 'cancelled' | 'timed out') => {
    endGroup(child);
    child.stdout!.destroy();
    child.stderr!.destroy();
    end.resolve(reason);
  };
  const cancel = () => stop('cancelled');
  const timer = setTimeout(stop, timeoutMs, 'timed out');
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    return await end.promise;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}

/** Gathers the beginning of an output; the answer gives its text so far. */
function keep(stream: Readable): () => string {
  const chunks: Buffer[] = [];
  let bytes = 0;
  stream.on('data', (chunk: Buffer) => {
    if (bytes < KEPT_BYTES) chunks.push(chunk);
    bytes += chunk.length;
  });
  return () => new TextDecoder(IS_WINDOWS ? 'gbk' : 'utf-8').decode(Buffer.concat(chunks));
}
