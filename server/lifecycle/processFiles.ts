import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../config.ts';
import { replaceFile } from '../storage/jsonFile.ts';

const PIDS_DIR = join(DATA_DIR, 'pids');
const PORT_FILE = join(DATA_DIR, '.server-port');

/** Tells the desktop shell, which waits for this file, where the backend listens. */
export function writePortFile(port: number): void {
  replaceFile(PORT_FILE, String(port));
}

/** Where the backend listened the last time; 0 when that isn't known. */
export function readPortFile(): number {
  try {
    return Number.parseInt(readFileSync(PORT_FILE, 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

export function writePidFile(name = 'backend'): void {
  try {
    replaceFile(join(PIDS_DIR, `${name}.pid`), String(process.pid));
  } catch (error) {
    console.error(`[PID] Failed to write ${name}.pid:`, (error as Error).message);
  }
}

export function removePidFiles(): void {
  for (const name of ['backend', 'crewai']) {
    try {
      rmSync(join(PIDS_DIR, `${name}.pid`), { force: true });
    } catch (error) {
      console.warn(`[PID] Failed to remove ${name}.pid:`, (error as Error).message);
    }
  }
}
