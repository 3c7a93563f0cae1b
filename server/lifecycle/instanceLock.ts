import { readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { DATA_DIR } from '../config.ts';
import { isNoSuchFile } from '../shared/isNoSuchFile.ts';
import { replaceFile } from '../storage/jsonFile.ts';
import { ageOfProcess } from './processAge.ts';

const LOCK_FILE = join(DATA_DIR, '.server.lock');
/** An empty database, used for its lock alone: the system frees it when the process that has it ends. */
const GATE_FILE = join(DATA_DIR, '.server.lock.gate');
/** Longer than anybody takes who only looks whether it is closed. */
const GATE_TIMEOUT_MS = 500;
/** Some systems tell ages in whole seconds. */
const CLOCK_SLACK_S = 2;

/** Closed as long as this backend runs. */
let gate: Database.Database | null = null;

/** True when this process may run: no other live backend works in the same data directory. */
export function acquireLock(): boolean {
  gate = closeGate();
  if (!gate || isOfOther()) {
    openGate();
    console.error('[Lock] Morlith is already running.');
    return false;
  }
  replaceFile(LOCK_FILE, String(process.pid));
  process.once('exit', releaseLock);
  return true;
}

/** Removes the lock when it is this process's own. */
export function releaseLock(): void {
  try {
    if (readHolder() === process.pid) rmSync(LOCK_FILE);
  } catch (error) {
    console.warn('[Lock] The lock could not be removed:', (error as Error).message);
  }
  openGate();
}

/** Whether another backend works in the data directory; a lock that can't be read counts as held. */
export function isHeld(): boolean {
  try {
    const free = closeGate();
    free?.close();
    return !free || isOfOther();
  } catch {
    return true;
  }
}

/** Null when another process has closed it. */
function closeGate(): Database.Database | null {
  const closed = new Database(GATE_FILE, { timeout: GATE_TIMEOUT_MS });
  try {
    closed.exec('BEGIN EXCLUSIVE');
    return closed;
  } catch (error) {
    closed.close();
    const { code = '' } = error as { code?: string };
    if (code.startsWith('SQLITE_BUSY')) return null;
    if (!/NOTADB|CORRUPT/.test(code)) throw error;
    // There is nothing in the file that could be lost.
    rmSync(GATE_FILE);
    return closeGate();
  }
}

function openGate(): void {
  gate?.close();
  gate = null;
}

/** Whether the lock names a live backend. One with this process's own id is from an earlier process. */
function isOfOther(): boolean {
  const holder = readHolder();
  return holder !== process.pid && isAlive(holder) && !isYoungerThanLock(holder);
}

/** After a crash another program may get the id of the backend that ran then. */
function isYoungerThanLock(pid: number): boolean {
  const age = ageOfProcess(pid);
  return age !== null && age + CLOCK_SLACK_S < (Date.now() - statSync(LOCK_FILE).mtimeMs) / 1000;
}

/** NaN when there is no lock, or no process id in it. */
function readHolder(): number {
  try {
    return Number.parseInt(readFileSync(LOCK_FILE, 'utf8'), 10);
  } catch (error) {
    if (isNoSuchFile(error)) return Number.NaN;
    throw error;
  }
}

function isAlive(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, 0) && !isZombie(pid);
  } catch {
    return false;
  }
}

/** A killed process keeps its id until somebody has asked for its end, which in a container may be never. */
function isZombie(pid: number): boolean {
  if (process.platform !== 'linux') return false;
  return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
}
