import type { SpawnOptions } from 'node:child_process';
import type { Readable } from 'node:stream';
import { consoleReader } from './consoleText.ts';
import { decodeOutput } from './output.ts';
import { augmentPath } from './pathEnv.ts';
import { type ProgramEnd, startProgram } from './program.ts';

/** More of an output is read, so that the program can go on, but not kept. */
const KEPT_BYTES = 64 * 1024;

export interface FinishedProgram extends ProgramEnd {
  /** It was ended, with what it had printed until then. */
  hasTimedOut?: true;
  stdout: string;
  stderr: string;
}

interface RunOptions extends Pick<SpawnOptions, 'cwd' | 'shell'> {
  timeoutMs: number;
  signal?: AbortSignal;
  keptBytes?: number;
}

/**
 * Runs a program to its end. Time-out and cancellation also end what it has started, and nobody waits for
 * outputs that something out of reach still holds.
 */
export async function runProgram(
  command: string,
  args: string[],
  { timeoutMs, signal, keptBytes = KEPT_BYTES, ...options }: RunOptions,
): Promise<FinishedProgram | 'cancelled'> {
  await augmentPath();
  const decode = options.shell ? await consoleReader() : decodeOutput;
  if (signal?.aborted) return 'cancelled';
  const program = startProgram(command, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
  const outputs = [program.process.stdout!, program.process.stderr!] as const;
  const [stdout, stderr] = [keep(outputs[0], keptBytes), keep(outputs[1], keptBytes)];

  const stopped = Promise.withResolvers<'cancelled' | 'timed out'>();
  const cancel = () => stopped.resolve('cancelled');
  const timer = setTimeout(stopped.resolve, timeoutMs, 'timed out');
  signal?.addEventListener('abort', cancel, { once: true });
  const end = await Promise.race([program.closed, stopped.promise]);
  clearTimeout(timer);
  signal?.removeEventListener('abort', cancel);
  const printed = { stdout: decode(stdout()), stderr: decode(stderr()) };
  if (typeof end === 'object') return { ...end, ...printed };
  program.kill();
  for (const output of outputs) output.destroy();
  return end === 'cancelled' ? end : { code: null, signal: null, hasTimedOut: true, ...printed };
}

/** Gathers the beginning of an output; the answer gives what it is so far. */
function keep(stream: Readable, keptBytes: number): () => Buffer {
  const chunks: Buffer[] = [];
  let bytes = 0;
  stream.on('data', (chunk: Buffer) => {
    if (bytes < keptBytes) chunks.push(chunk);
    bytes += chunk.length;
  });
  return () => Buffer.concat(chunks);
}
