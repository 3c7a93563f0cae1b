import { spawn } from 'node:child_process';
import { Refusal } from '../refusal.ts';

/** Where no desktop takes the file over, the opener is the program itself and ends when the user closes it. */
const OPEN_AFTER_MS = 2000;

/** What the systems run when it is opened. Linux asks before, or shows the text. */
const PROGRAMS: Partial<Record<NodeJS.Platform, RegExp>> = {
  win32:
    /\.(?:exe|com|bat|cmd|ps1|vb[se]|jse?|ws[fh]|hta|ms[ci]|scr|pif|cpl|lnk|url|reg|jar|pyw?|application|appref-ms|chm|xll|msix|settingcontent-ms)[. ]*$/i,
  darwin: /\.(?:app|command|tool|terminal|workflow|m?pkg|jar|inetloc|fileloc)$/i,
};

/** Whether the system would run a file, which may come from an agent, a mail or the team, in place of showing it. */
export const runsWhenOpened = (path: string, platform: NodeJS.Platform = process.platform): boolean =>
  PROGRAMS[platform]?.test(path) ?? false;

/**
 * Hands a path to the system's own handler, without a command shell that could misread the name. What it opens
 * belongs to the user: it outlives the backend.
 */
export function openWithSystem(path: string): Promise<void> {
  const opener = { win32: 'explorer', darwin: 'open' }[process.platform as string] ?? 'xdg-open';
  const refusal = (reason: string) => new Refusal(500, reason, { code: 'NOT_OPENED' });
  return new Promise((resolve, reject) => {
    const program = spawn(opener, [path], { stdio: 'ignore', detached: true });
    program.unref();
    const timer = setTimeout(resolve, OPEN_AFTER_MS);
    program.once('error', error => {
      clearTimeout(timer);
      reject(refusal(error.message));
    });
    program.once('exit', code => {
      clearTimeout(timer);
      // The Windows file manager often ends with 1 after it has opened the path.
      if (code === 0 || (process.platform === 'win32' && code === 1)) resolve();
      else reject(refusal(`${opener} could not open ${path} (code ${code})`));
    });
  });
}
