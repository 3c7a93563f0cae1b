import { accessSync, constants, realpathSync, statSync } from 'node:fs';
import { delimiter, extname, isAbsolute, join } from 'node:path';

const IS_WINDOWS = process.platform === 'win32';

/** Where a command of this machine is; null when it isn't there, or isn't the user's to run. */
export function findExecutable(command: string): string | null {
  const found = findCommand(command);
  return found ? realpathSync(found) : null;
}

/** The same by the name under which it is found; what that leads to may be closed, as with programs of Windows' store. */
export function findCommand(command: string, path = process.env.PATH): string | undefined {
  if (!command) return undefined;
  const names = namesOf(command);
  const places = isAbsolute(command)
    ? names
    : (path ?? '')
        .split(delimiter)
        .filter(Boolean)
        .flatMap(folder => names.map(name => join(folder, name)));
  return places.find(canRun);
}

/** Windows knows programs by their endings, which may be left out; the file without one is for other systems. */
function namesOf(command: string): string[] {
  if (!IS_WINDOWS) return [command];
  const endings = (process.env.PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean);
  const isWhole = endings.some(ending => ending.toLowerCase() === extname(command).toLowerCase());
  return [...(isWhole ? [command] : []), ...endings.map(ending => command + ending)];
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
