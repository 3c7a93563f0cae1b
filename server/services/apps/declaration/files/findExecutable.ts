import { accessSync, constants, realpathSync, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** Where a command of this machine is; null when it isn't there, or isn't the user's to run. */
export function findExecutable(command: string): string | null {
  if (!command) return null;
  if (isAbsolute(command)) return canRun(command) ? realpathSync(command) : null;
  const isWindows = process.platform === 'win32';
  const endings = isWindows ? (process.env.PATHEXT || '.EXE;.CMD;.BAT').split(';').filter(Boolean) : [''];
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const found = endings.map(ending => join(folder, command + ending)).find(canRun);
    if (found) return realpathSync(found);
  }
  return null;
}

/** Whether it is a file that the user may run; folders have the same right for another purpose. */
export function canRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
