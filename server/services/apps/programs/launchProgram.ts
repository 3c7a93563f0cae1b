import { setTimeout as sleep } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { atMost } from '../../../shared/atMost.ts';
import { outputReader } from '../../../shared/programs/output.ts';
import { type Program, startProgram } from '../../../shared/programs/program.ts';
import { createWriter, type LogWriter, normalizeError } from '../logs/index.ts';
import type { LaunchPlan } from './launch/index.ts';

/** The last words of a program may arrive after its end. */
const LAST_WORDS_MS = 500;

export interface ProgramEnding {
  code: number | null;
  signal: string | null;
  /** Why the system didn't start it. */
  error?: Error;
}

export interface Launched {
  program: Program;
  writer: LogWriter;
  /** What it has printed so far, as far as that matters for whether it is ready. */
  printed: () => string;
  /** Settles when all that it has printed is in the log. */
  ended: Promise<ProgramEnding>;
}

const MAX_PRINTED = 8192;

/** Starts a program of an app, and keeps what it prints. */
export function launchProgram(plan: LaunchPlan, attempt: Parameters<typeof createWriter>[0]): Launched {
  const { executable, args, cwd, env } = plan;
  const given = Object.entries(env).filter(([name]) => /^VNXAPP_EXTERNAL_.+_CREDENTIAL$/.test(name));
  const writer = createWriter({ ...attempt, keys: given.map(([, key]) => key) });
  // Arguments and variables may hold keys.
  writer.host(t('appPrograms.started', { path: executable }), { executable, argCount: args.length });
  const program = startProgram(executable, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] });
  const output = outputReader();
  let printed = '';
  let error: Error | undefined;
  program.process.on('error', reason => {
    error ??= reason;
    writer.host(normalizeError(reason).error, { spawnError: true });
  });
  program.process.stdout?.on('data', (chunk: Buffer) => {
    printed = (printed + output.read(chunk)).slice(-MAX_PRINTED);
    writer.append('stdout', chunk);
  });
  program.process.stderr?.on('data', (chunk: Buffer) => writer.append('stderr', chunk));

  const end = async (): Promise<ProgramEnding> => {
    const { code, signal } = await program.ended;
    await atMost(LAST_WORDS_MS, program.closed);
    // What it has left behind goes with it, or would hold its port.
    program.kill();
    await Promise.race([program.closed, sleep(LAST_WORDS_MS, null, { ref: false })]);
    const exitCode = typeof code === 'number' ? code : null;
    writer.finish({ code: exitCode, signal, error: error && normalizeError(error).error });
    return { code: exitCode, signal, error };
  };
  return { program, writer, printed: () => printed + output.rest(), ended: end() };
}

/** How it ended, as people say it. */
export const reasonOf = ({ code, signal }: ProgramEnding): string => signal ?? `code ${code}`;
