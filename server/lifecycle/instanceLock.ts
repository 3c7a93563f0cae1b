import { readFileSync, rmSync, statSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { DATA_DIR } from '../config.ts';
import { isNoSuchFile } from '../shared/isNoSuchFile.ts';
import { replaceFile } from '../storage/jsonFile.ts';

const LOCK_FILE = join(DATA_DIR, '.server.lock');
/** An empty database, used for its lock alone: the system frees it when the process that has it ends. */
const GATE_FILE = join(DATA_DIR, '.server.lock.gate');

/** True when this process may run: no other live backend works in the same data directory. */
export function acquireLock(): boolean {
  const acquired = !isHeld() && oneAtATime(takeLock);
  if (acquired) process.once('exit', releaseLock);
  else console.error('[Lock] Morlith is already running.');
  return acquired;
}

/** Removes the lock when it is this process's own. */
export function releaseLock(): void {
  try {
    if (readHolder() === process.pid) rmSync(LOCK_FILE);
  } catch (error) {
    console.warn('[Lock] The lock could not be removed:', (error as Error).message);
  }
}

/** Several processes may find the same lock stale; whoever comes second finds it taken. */
function takeLock(): boolean {
  if (isHeld()) return false;
  replaceFile(LOCK_FILE, String(process.pid));
  return true;
}

function oneAtATime<T>(action: () => T): T {
  const gate = openGate();
  try {
    return gate.transaction(action).exclusive();
  } finally {
    gate.close();
  }
}

/** There is nothing in the file that could be lost: a damaged one begins anew. */
function openGate(): Database.Database {
  const gate = new Database(GATE_FILE);
  try {
    gate.pragma('schema_version');
    return gate;
  } catch (error) {
    gate.close();
    if (!/NOTADB|CORRUPT/.test((error as { code?: string }).code ?? '')) throw error;
    rmSync(GATE_FILE);
    return new Database(GATE_FILE);
  }
}

/**
 * Whether another backend works in the data directory. A lock that can't be read counts as held; one with this
 * process's own id is from an earlier process.
 */
export function isHeld(): boolean {
  try {
    const holder = readHolder();
    return holder !== process.pid && isAlive(holder) && !isFromBeforeBoot();
  } catch {
    return true;
  }
}

/** After a power cut another program may have the id of the backend that ran then. */
function isFromBeforeBoot(): boolean {
  return statSync(LOCK_FILE).mtimeMs < Date.now() - uptime() * 1000;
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
