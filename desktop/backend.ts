import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { session, type UtilityProcess, utilityProcess } from 'electron';
import { t } from '../server/i18n/index.ts';
import { isHeld } from '../server/lifecycle/instanceLock.ts';
import { endWithBackend } from '../server/shared/programs/childProcess.ts';
import { BACKEND_ENTRY, backendEnvironment, DATA_DIR } from './config.ts';
import { keepOutput, rotateLogIfNeeded } from './log.ts';
import { answerMailProxy } from './mailProxy.ts';

const PORT_FILE = join(DATA_DIR, '.server-port');
const START_TIMEOUT_MS = 90_000;
const STOP_TIMEOUT_MS = 10_000;
const POLL_MS = 20;

let backend: UtilityProcess | null = null;
let port: number | null = null;
/** Why it could not start, in its own words: often something that the user can mend. */
let reason = '';

/** Where the backend listens; null before it is ready. */
export const serverPort = (): number | null => port;

export function postToBackend(message: object): void {
  try {
    backend?.postMessage(message);
  } catch (error) {
    console.warn('[Shell] The backend could not be told:', error);
  }
}

/** Starts the backend and waits until it listens; `onEnd` hears of its later end, whatever the reason. */
export async function startServer(onEnd: (code: number) => void): Promise<number> {
  console.log('[Shell] The backend is starting');
  mkdirSync(DATA_DIR, { recursive: true, mode: 0o700 });
  if (!existsSync(BACKEND_ENTRY)) throw new Error(`Server entry not found: ${BACKEND_ENTRY}`);
  const lastPort = readPort();
  if (isHeld()) throw new Error(explainOther(lastPort));
  rotateLogIfNeeded(DATA_DIR);
  rmSync(PORT_FILE, { force: true });
  keepOutput(DATA_DIR);

  const child = startChild(lastPort);
  port = await waitForPort(child);
  child.once('exit', onEnd);
  console.log(`[Shell] The backend is ready on port ${port}`);
  return port;
}

/** With the number of the last time, the page finds again what it has kept under its address. */
function startChild(lastPort: number): UtilityProcess {
  const child = utilityProcess.fork(BACKEND_ENTRY, [], {
    env: backendEnvironment(lastPort),
    // Files that an agent names without a folder go there.
    cwd: homedir(),
    stdio: 'pipe',
  });
  backend = child;
  child.once('spawn', () => endWithBackend(child));
  child.once('exit', () => {
    if (backend === child) backend = null;
  });
  child.stdout?.on('data', chunk => process.stdout.write(chunk));
  child.stderr?.on('data', chunk => {
    reason ||= /^\[Startup\] .*?failed: (.*)/m.exec(String(chunk))?.[1] ?? '';
    process.stderr.write(chunk);
  });
  child.on('message', async message => {
    const answer = await answerMailProxy(message, url => session.defaultSession.resolveProxy(url));
    if (answer) postToBackend(answer);
  });
  return child;
}

async function waitForPort(child: UtilityProcess): Promise<number> {
  const deadline = Date.now() + START_TIMEOUT_MS;
  while (Date.now() < deadline) {
    if (backend !== child)
      throw new Error(`Backend process exited during startup${reason && `\n\n${reason}`}`);
    const found = readPort();
    if (found > 0) return found;
    await sleep(POLL_MS);
  }
  child.kill();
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

/** Two backends would spoil each other's data. The other one keeps its port file, or nobody would find it again. */
function explainOther(itsPort: number): string {
  return itsPort > 0 ? t('start.isOpenAt', { address: `http://127.0.0.1:${itsPort}/` }) : t('start.isOpen');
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
