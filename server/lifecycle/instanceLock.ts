import { linkSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../config.ts';

const LOCK_FILE = join(DATA_DIR, '.server.lock');

/** True when this process may run: no other live backend works in the same data directory. */
export function acquireLock(): boolean {
  // Each round either settles the question or finds that another process has just changed the file.
  for (let round = 0; round < 5; round++) {
    if (createLock()) {
      process.once('exit', releaseLock);
      return true;
    }
    const holder = readHolder();
    if (holder !== null && isAlive(holder)) break;
    removeStaleLock(holder);
  }
  console.error('[Lock] Morlith is already running.');
  return false;
}

/** Removes the lock when it is this process's own. */
export function releaseLock(): void {
  if (readHolder() === process.pid) rmSync(LOCK_FILE, { force: true });
}

/** Creates the lock exclusively and reads it back. */
function createLock(): boolean {
  try {
    writeFileSync(LOCK_FILE, String(process.pid), { flag: 'wx' });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
  return readHolder() === process.pid;
}

/**
 * Moves the stale lock out of the way. Of several processes that found it stale only one moves it; one that
 * moved a fresh lock instead puts it back.
 */
function removeStaleLock(stale: number | null): void {
  const moved = `${LOCK_FILE}.${process.pid}`;
  try {
    renameSync(LOCK_FILE, moved);
    if (readHolder(moved) !== stale) linkSync(moved, LOCK_FILE);
  } catch {
    // Another process was faster; the next round looks at what it left.
  } finally {
    rmSync(moved, { force: true });
  }
}

function readHolder(file = LOCK_FILE): number | null {
  try {
    const pid = Number.parseInt(readFileSync(file, 'utf8'), 10);
    return pid > 0 ? pid : null;
  } catch {
    return null;
  }
}

/** A lock with this process's own id was left by an earlier process of the same number. */
function isAlive(pid: number): boolean {
  if (pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
