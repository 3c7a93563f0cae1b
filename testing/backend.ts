import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { endWithBackend } from '../server/shared/programs/childProcess.ts';
import { type LiveEvents, openLiveEvents } from './liveEvents.ts';
import { PATIENCE } from './patience.ts';

/** `npm test` and `npm run bench` name the built program: it starts in half the time, however large the source is. */
const ENTRY = process.env.BACKEND ?? join(import.meta.dirname, '..', 'server', 'main.ts');
const START_TIMEOUT_MS = 50_000;

export interface TestBackend {
  url: string;
  dataDir: string;
  process: ChildProcess;
  /** All that the process has printed so far. */
  output: () => string;
  /** One request; a body other than text or a form is sent as JSON. */
  request: (path: string, options?: RequestOptions) => Promise<Response>;
  /** One request whose JSON answer is wanted, whatever its status. */
  json: <T = any>(path: string, options?: RequestOptions) => Promise<T>;
  events: () => Promise<LiveEvents>;
  /** Ends the process with a signal and waits for its end; answers the exit code. */
  stop: (signal?: NodeJS.Signals) => Promise<number | null>;
  /** Stops the process and removes the data directory if it was made here. */
  [Symbol.asyncDispose]: () => Promise<void>;
}

export interface RequestOptions {
  method?: string;
  body?: unknown;
  headers?: Record<string, string>;
}

export interface BackendOptions {
  /** An existing data directory, for a second start; by default a fresh one. */
  dataDir?: string;
  env?: Record<string, string>;
  /** Called after the data directory exists and before the process starts. */
  prepare?: (dataDir: string) => void;
  /** Gives it the message port over which the desktop shell talks to its backend. */
  withShell?: boolean;
}

/** Starts a backend on a free port and waits until it is ready. */
export async function startBackend(options: BackendOptions = {}): Promise<TestBackend> {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'vantrel-backend-'));
  options.prepare?.(dataDir);

  const shellPort = options.withShell
    ? ['--import', join(import.meta.dirname, 'desktop', 'childPort.ts')]
    : [];
  const child = spawn(process.execPath, [...shellPort, ENTRY], {
    stdio: ['ignore', 'pipe', 'pipe', options.withShell ? 'ipc' : 'ignore'],
    env: {
      ...process.env,
      VANTREL_DATA_DIR: dataDir,
      VANTREL_ENV: 'production',
      VANTREL_LOCALE: 'en-US',
      SHELL: '/bin/false',
      PORT: '0',
      ...(options.withShell && { VANTREL_DESKTOP: '1' }),
      ...options.env,
    },
  });
  // It doesn't outlive a test run that is broken off.
  endWithBackend(child);
  let printed = '';
  const keep = (text: Buffer) => {
    printed += text;
  };
  child.stdout?.on('data', keep);
  child.stderr?.on('data', keep);

  const removeData = () => {
    if (!options.dataDir) rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  };
  const port = await readPort(child, () => printed).catch(error => {
    removeData();
    throw error;
  });
  const url = `http://127.0.0.1:${port}`;
  const apiKey = options.env?.MORLITH_API_KEY;
  const request: TestBackend['request'] = (path, { method, body, headers } = {}) => {
    const raw = body === undefined || typeof body === 'string' || body instanceof FormData;
    return fetch(url + path, {
      method: method ?? (body === undefined ? 'GET' : 'POST'),
      headers: {
        // A kept connection may time out between two requests of a test that is held up.
        Connection: 'close',
        ...(apiKey && { Authorization: `Bearer ${apiKey}` }),
        ...(!raw && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: raw ? (body as string | FormData) : JSON.stringify(body),
    });
  };
  const stop = async (signal: NodeJS.Signals = 'SIGTERM') => {
    if (child.exitCode === null && child.signalCode === null) {
      const ended = once(child, 'exit');
      child.kill(signal);
      await ended;
    }
    return child.exitCode;
  };

  const backend: TestBackend = {
    url,
    dataDir,
    process: child,
    output: () => printed,
    request,
    json: async (path, options) => (await request(path, options)).json() as any,
    events: () => openLiveEvents(url, apiKey),
    stop,
    [Symbol.asyncDispose]: async () => {
      await stop('SIGKILL');
      removeData();
    },
  };
  await waitUntil(async () => (await backend.json('/health/startup')).ready, START_TIMEOUT_MS);
  return backend;
}

async function readPort(child: ChildProcess, output: () => string): Promise<string> {
  let port: string | undefined;
  await waitUntil(() => {
    port = /running on port (\d+)/.exec(output())?.[1];
    if (port) return true;
    if (child.exitCode === null && child.signalCode === null) return false;
    throw new Error(`The backend ended with code ${child.exitCode}:\n${output()}`);
  }, START_TIMEOUT_MS);
  return port!;
}

/** Waits until the condition holds; fails with its last error, or a time-out. */
export async function waitUntil(
  condition: () => unknown | Promise<unknown>,
  timeoutMs = PATIENCE.timeout,
  intervalMs = PATIENCE.interval,
): Promise<void> {
  const end = Date.now() + timeoutMs;
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`Not true after ${timeoutMs} ms: ${condition}`);
    await new Promise(resolve => setTimeout(resolve, intervalMs));
  }
}
