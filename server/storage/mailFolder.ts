import { realpathSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import { DATA_DIR } from '../config.ts';

const MAIL_DIR = join(DATA_DIR, 'mail');

/** Whether an absolute path leads to the user's mail and its passwords, which are opened by the mail service alone. */
export function isInMailFolder(path: string): boolean {
  const [folder, place] = [MAIL_DIR, path].map(resolveLinks) as [string, string];
  return place === folder || place.startsWith(folder + sep);
}

/** Where a path leads, be there a file or not; file systems that ignore case know the name by one spelling. */
function resolveLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : join(resolveLinks(folder), basename(path));
  }
}
