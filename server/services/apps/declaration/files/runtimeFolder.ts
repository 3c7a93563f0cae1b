import { type Dirent, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { learnOnce, statOf } from '../../disk/fileFacts.ts';
import type { Report } from '../../faults.ts';

export const MAX_RUNTIME_FILES = 20_000;
export const MAX_RUNTIME_BYTES = 1024 ** 3;
const MAX_SEARCHED_BYTES = 2 * 1024 * 1024;

const SOURCE = /\.(?:js|cjs|mjs|json|html|css|ts|py)$/;
const KEY_FILE = /^\.env(?:\.|$)|\.(?:pem|p12|pfx)$/i;
/** An address or a folder that only the author's machine has. */
const OWN_PLACE = /https?:\/\/(?:127\.0\.0\.1|localhost):\d|\/Users\/|\/home\/|[A-Za-z]:\\\\Users\\\\/;

interface Totals {
  files: number;
  bytes: number;
}

/** Checks what lies among the programs of an app: nothing that leads elsewhere, and nothing of its author's own. */
export function checkRuntimeFolder(folder: string, report: Report): void {
  const totals: Totals = { files: 0, bytes: 0 };
  if (statOf(folder)) walk(folder, 'runtime', false, totals, report);
  if (totals.files > MAX_RUNTIME_FILES) report('runtime', 'tooManyFiles');
  if (totals.bytes > MAX_RUNTIME_BYTES) report('runtime', 'tooLarge');
}

/** `isForeign`: others wrote it. Their comments and tests name addresses and keys that nobody uses. */
function walk(folder: string, name: string, isForeign: boolean, totals: Totals, report: Report): void {
  const entries = readdirSync(folder, { withFileTypes: true });
  const ofOthers = isForeign || isPythonLibrary(entries);
  for (const entry of entries) {
    const [path, where] = [join(folder, entry.name), `${name}/${entry.name}`];
    if (entry.isSymbolicLink()) report(where, 'link');
    else if (entry.isDirectory()) walk(path, where, ofOthers || isPackages(entry.name), totals, report);
    else if (!entry.isFile()) report(where, 'specialFile');
    else {
      const stats = lstatSync(path);
      totals.files += 1;
      totals.bytes += stats.size;
      if (ofOthers) continue;
      if (KEY_FILE.test(entry.name)) report(where, 'keyFile');
      else if (SOURCE.test(entry.name) && stats.size <= MAX_SEARCHED_BYTES) {
        const isOwn = () => OWN_PLACE.test(readFileSync(path, 'utf8'));
        if (learnOnce(path, stats, 'namesOwnPlace', isOwn)) report(where, 'ownPlace');
      }
    }
  }
}

const isPackages = (folder: string): boolean => folder === 'node_modules' || folder === 'site-packages';

/** What comes with every Python. */
const isPythonLibrary = (entries: Dirent[]): boolean =>
  ['os.py', 'encodings'].every(name => entries.some(entry => entry.name === name));
