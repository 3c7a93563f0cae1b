import { programEnvironment } from '../../../config.ts';
import { atMost } from '../../../shared/atMost.ts';
import { endGroup } from '../../../shared/programs/childProcess.ts';
import { type Program, startProgram } from '../../../shared/programs/program.ts';
import { cliErrorSummary, officialCliError } from './output.ts';

/** All that a tool learns of the backend's environment. */
const ALLOWED = [
  ...['PATH', 'HOME', 'USERPROFILE', 'SYSTEMROOT', 'SystemRoot', 'COMSPEC', 'PATHEXT', 'LANG', 'LC_ALL'],
  ...['SSL_CERT_FILE', 'HTTP_PROXY', 'HTTPS_PROXY', 'NO_PROXY', 'http_proxy', 'https_proxy', 'no_proxy'],
];
const IS_WINDOWS = process.platform === 'win32';
/** The codes of WeCom and Feishu for a refusal because of the rate, wherever a tool puts them into its error. */
const TOO_OFTEN = /(?<!\d)(?:45009|99991400)(?!\d)/;
/** The codes of WeCom for a login that has ended. */
const LOGGED_OUT = /(?<!\d)(?:40001|40014|41001|42001)(?!\d)/;
const MAX_ERROR_OUTPUT = 64 * 1024;
/** Between the request to end and the end of a command that took too long. */
const FAREWELL_MS = 1000;
/** All connectors must have stopped within three seconds. */
const STOP_MS = 2500;

export interface RunOptions {
  cwd?: string;
  env?: Record<string, string>;
  timeoutMs?: number;
  /** Characters of the standard output that are kept. */
  maxOutput?: number;
  /** Without it the standard input stays open. */
  input?: string;
  /** Ends the command before it is done. */
  signal?: AbortSignal;
}

export interface CliResult {
  stdout: string;
  stderr: string;
  code: 0;
}

/** A command of an official tool that has failed, with all that it has printed. */
export class CliError extends Error {
  override name = 'CliError';
  readonly code: number | null;
  readonly stdout: string;
  readonly stderr: string;
  /** Where the user grants what the command lacked. */
  readonly consoleUrl?: string;
  /** The platform takes no more for the moment, and has nothing of this. */
  readonly isTooOften: boolean;
  /** The same, until the user has logged in anew. */
  readonly isLoggedOut: boolean;
  /** The same; WeCom calls itself busy. */
  readonly isBusy: boolean;
  readonly #isNetwork: boolean;

  constructor(end: { code: number | string | null; signal: string | null }, stdout: string, stderr: string) {
    const official = officialCliError(stderr, stdout);
    const summary = cliErrorSummary(stderr, stdout, official);
    super(`CLI exited with code ${end.code ?? end.signal}${summary && `: ${summary}`}`);
    this.code = typeof end.code === 'number' ? end.code : null;
    this.stdout = stdout;
    this.stderr = stderr;
    this.consoleUrl = official?.console_url || official?.consoleUrl;
    const reported = official ? JSON.stringify(official) : stderr;
    this.isTooOften = TOO_OFTEN.test(reported);
    this.isLoggedOut = LOGGED_OUT.test(reported);
    this.isBusy = official?.errcode === -1;
    this.#isNetwork = /^network/i.test(official?.type ?? '');
  }

  /** The tool has not even reached the platform. */
  get isUnconnected(): boolean {
    return /kind=connect|dial tcp/.test(this.stdout + this.stderr);
  }

  /** The platform certainly has nothing of this, and a later attempt may succeed. */
  get isUnsent(): boolean {
    return this.isUnconnected || this.isTooOften || this.isLoggedOut || this.isBusy;
  }

  /** It comes back by itself. */
  get isAway(): boolean {
    return this.isUnconnected || this.isTooOften || this.#isNetwork;
  }
}

/** A command that has not ended in time. */
export class CliSilence extends Error {
  override name = 'CliSilence';
}

/** Runs one official tool, each time with an argument list and never through a shell. */
export class ManagedProcess {
  readonly executable: string;
  readonly #env: Record<string, string>;
  readonly #children = new Set<Program>();

  constructor(executable: string, env: Record<string, string> = {}) {
    this.executable = executable;
    this.#env = env;
  }

  childEnv(extra: Record<string, string> = {}): Record<string, string> {
    const passed = Object.entries(programEnvironment()).filter(
      ([name, value]) =>
        value && (ALLOWED.includes(name) || (IS_WINDOWS && ALLOWED.includes(name.toUpperCase()))),
    );
    return { ...(Object.fromEntries(passed) as Record<string, string>), ...this.#env, ...extra };
  }

  /** Starts a command that goes on until it ends by itself or is stopped. */
  spawn(args: string[], { cwd, env }: Pick<RunOptions, 'cwd' | 'env'> = {}): Program {
    const program = startProgram(this.executable, args, { cwd, env: this.childEnv(env), stdio: 'pipe' });
    this.#children.add(program);
    void program.closed.then(() => this.#children.delete(program));
    return program;
  }

  async run(args: string[], options: RunOptions = {}): Promise<CliResult> {
    const { timeoutMs = 30_000, maxOutput = 2 * 1024 * 1024, input, signal } = options;
    signal?.throwIfAborted();
    const program = this.spawn(args, options);
    const { stdin, stdout, stderr } = program.process;
    const said = keepText(stdout!, maxOutput);
    const complained = keepText(stderr!);
    if (input !== undefined) stdin!.end(input);

    const stop = () => void program.stop();
    signal?.addEventListener('abort', stop, { once: true });
    void program.closed.then(() => signal?.removeEventListener('abort', stop));

    let end: Awaited<Program['closed']> | undefined;
    await atMost(
      timeoutMs,
      program.closed.then(settled => (end = settled)),
    );
    if (!end) {
      endGroup(program.process, 'SIGTERM');
      setTimeout(program.kill, FAREWELL_MS).unref();
      throw new CliSilence(`CLI command timed out after ${timeoutMs}ms`);
    }
    signal?.throwIfAborted();
    if (program.process.pid === undefined) throw new Error(`${this.executable}: ${end.code}`);
    if (end.code !== 0) throw new CliError(end, said(), complained());
    return { stdout: said(), stderr: complained(), code: 0 };
  }

  /** Asks all that runs now to end, and soon ends it. */
  async stopAll(): Promise<void> {
    const running = [...this.#children];
    await atMost(STOP_MS, Promise.all(running.map(program => program.stop())));
    for (const program of running) if (!program.hasEnded()) program.kill();
  }
}

/** Gathers the beginning of an output as text. */
export function keepText(stream: NodeJS.ReadableStream, maxLength = MAX_ERROR_OUTPUT): () => string {
  let text = '';
  stream.setEncoding('utf8').on('data', (piece: string) => {
    if (text.length < maxLength) text = (text + piece).slice(0, maxLength);
  });
  return () => text;
}
