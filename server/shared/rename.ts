import * as files from 'node:fs';
import * as filesLater from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

const PATIENCE_MS = 500;
const PAUSE_MS = 20;

/** Puts a file or folder in its place. On Windows, whoever holds it is waited for. */
export const renameSync = (from: string, to: string): void => onceFree(() => files.renameSync(from, to));

/** The same, while the program goes on. */
export async function rename(from: string, to: string, platform = process.platform): Promise<void> {
  const mayPass = patience(platform);
  for (;;) {
    try {
      return await filesLater.rename(from, to);
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    await sleep(PAUSE_MS);
  }
}

/** Does what fails while something else holds a file; the whole program waits. */
export function onceFree<Result>(act: () => Result, platform = process.platform): Result {
  const mayPass = patience(platform);
  for (;;) {
    try {
      return act();
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
  }
}

function patience(platform: NodeJS.Platform): (error: unknown) => boolean {
  const end = performance.now() + PATIENCE_MS;
  return error => isHeld(error, platform) && performance.now() < end;
}

/**
 * Whether a file could not be used because another program has it open, as virus scanners have new ones for a moment.
 * Only Windows says so; elsewhere these errors mean that the user may not.
 */
export const isHeld = (error: unknown, platform = process.platform): boolean =>
  platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

/**
 * Whether a file could not be written because another program has it open. That it can't be replaced may also be for want
 * of rights; it then can't be moved to where it is either.
 */
export function wasOpenElsewhere(error: unknown, file: string): boolean {
  if (!isHeld(error)) return false;
  const { code, syscall } = error as NodeJS.ErrnoException;
  if (code === 'EBUSY' || syscall !== 'rename') return code === 'EBUSY';
  try {
    files.renameSync(file, file);
    return true;
  } catch (reason) {
    return (reason as NodeJS.ErrnoException).code === 'EBUSY';
  }
}
