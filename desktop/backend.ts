import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type UtilityProcess, utilityProcess } from 'electron';
import { BACKEND_ENTRY, backendEnvironment, DATA_DIR } from './config.ts';

const PORT_FILE = join(DATA_DIR, '.server-port');
const START_TIMEOUT_MS = 90_000;
const STOP_TIMEOUT_MS = 10_000;
const POLL_MS = 50;

let backend: UtilityProcess | null = null;
let port: number | null = null;

/** Where the backend listens; null before it is ready. */
export const serverPort = (): number | null => port;

export function postToBackend(message: { type: string; [member: string]: unknown }): void {
  backend?.postMessage(message);
}

/** Starts the backend and waits until it listens; `onEnd` hears of a later end, whatever its reason. */
export async function startServer(onEnd: (code: number) => void): Promise<void> {
  console.log('[Shell] The backend is starting');
  mkdirSync(DATA_DIR, { recursive: true });
  if (!existsSync(BACKEND_ENTRY)) throw new Error(`Server entry not found: ${BACKEND_ENTRY}`);
  const lastPort = readPort();
  rmSync(PORT_FILE, { force: true });
  const child = utilityProcess.fork(BACKEND_ENTRY, [], {
    env: backendEnvironment(lastPort),
    cwd: homedir(),
    stdio: 'pipe',
  });
  backend = child;
  child.stdout?.on('data', chunk => process.stdout.write(chunk));
  child.stderr?.on('data', chunk => process.stderr.write(chunk));
  child.once('exit', () => {
    if (backend === child) backend = null;
  });
  port = await waitForPort();
  child.once('exit', onEnd);
  console.log(`[Shell] The backend is ready on port ${port}`);
}

async function waitForPort(): Promise<number> {
  const deadline = Date.now() + START_TIMEOUT_MS;
  while (Date.now() < deadline) {
    if (!backend) throw new Error('Backend process exited during startup');
    const found = readPort();
    if (found > 0) return found;
    await sleep(POLL_MS);
  }
  backend?.kill();
  throw new Error('Server started but port file was not written within timeout');
}

/** 0 when there is none. */
function readPort(): number {
  try {
    return Number.parseInt(readFileSync(PORT_FILE, 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

/** Asks the backend to end, and ends it when that takes too long. */
export async function stopServer(): Promise<void> {
  const child = backend;
  if (!child) return;
  console.log('[Shell] The backend is stopping');
  postToBackend({ type: 'shutdown' });
  const deadline = Date.now() + STOP_TIMEOUT_MS;
  while (backend === child && Date.now() < deadline) await sleep(POLL_MS);
  if (backend === child) child.kill();
}
