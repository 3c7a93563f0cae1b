import { Refusal } from './refusal.ts';
import { strangeNameOnWindows } from './rules/files/fileName.ts';

/** Refuses a path that Windows would take for another one, before anything is written there. */
export function refuseStrangeName(path: string, platform = process.platform): void {
  const name = platform === 'win32' && strangeNameOnWindows(path);
  if (!name) return;
  const reason = `No file on Windows can be called "${name}": a name can't hold < > : " | ? or *, nor be that of a device such as NUL`;
  throw new Refusal(400, `${reason}. Choose another name.`, { code: 'STRANGE_NAME', details: { name } });
}
