import { execFile } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { readJsonFile } from '../../../storage/jsonFile.ts';
import { refusal } from '../refusals.ts';

const FAREWELL_MS = 8000;
const LOOK_MS = 100;

/** The daemon of the command-line tool that works on this folder, if one does. */
export function daemonOf(folder: string): number | null {
  const { pid } = readJsonFile<{ pid?: number }>(join(folder, 'daemon.pid'), () => ({}));
  return pid && pid !== process.pid && isAlive(pid) ? pid : null;
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Ends that daemon, as a folder has one writer. */
export async function endOtherWriter(folder: string): Promise<void> {
  const pid = daemonOf(folder);
  const file = join(folder, 'daemon.pid');
  if (!pid) {
    rmSync(file, { force: true });
    return;
  }
  if (process.platform === 'win32') throw refusal('weixinForeignWriter');
  const command = await commandOf(pid);
  if (command === null) return;
  // Its number may have gone to another program, which is nobody's to end.
  if (!isConnectorDaemon(command)) throw refusal('weixinUnknownWriter');
  process.kill(pid, 'SIGTERM');
  for (let waited = 0; isAlive(pid); waited += LOOK_MS) {
    if (waited >= FAREWELL_MS) throw refusal('weixinOtherWriter');
    await sleep(LOOK_MS);
  }
  rmSync(file, { force: true });
}

export const isConnectorDaemon = (command: string) => /vnx-weixin.*\bdaemon\b.*\brun\b/.test(command);

/** Null when the system doesn't say. */
export async function commandOf(pid: number): Promise<string | null> {
  try {
    return (await promisify(execFile)('ps', ['-p', String(pid), '-o', 'command='])).stdout;
  } catch {
    return null;
  }
}
