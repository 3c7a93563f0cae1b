import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { learnOnce, statOf } from '../../disk/fileFacts.ts';
import type { Report } from '../../faults.ts';
import { isPackages, isPythonLibrary } from './foreign.ts';

const MAX_RUNTIME_FILES = 20_000;
const MAX_RUNTIME_BYTES = 1024 ** 3;
const MAX_SEARCHED_BYTES = 2 * 1024 * 1024;

const SOURCE = /\.(?:js|cjs|mjs|json|html|css|ts|py)$/;
const KEY_FILE =
  /^\.env(?:\.|$)|^\.(?:netrc|pgpass|git-credentials)$|^id_(?:rsa|dsa|ecdsa|ed25519)$|\.(?:pem|p12|pfx)$/i;
/** An address or a folder that only the author's machine has. */
const OWN_PLACE = /https?:\/\/(?:127\.0\.0\.1|localhost):\d|\/Users\/|\/home\/|[A-Za-z]:\\\\Users\\\\/;

interface Search {
  /** The names of all files, from `runtime/` on. */
  files: string[];
  bytes: number;
  report: Report;
  /** The app declares its program in the older form, and has other variables to use. */
  isOlder: boolean;
}

/**
 * Checks what lies among the programs of an app: nothing that leads elsewhere, and nothing of its author's own. Answers
 * the names of the files.
 */
export function checkRuntimeFolder(folder: string, report: Report, isOlder = false): string[] {
  const search: Search = { files: [], bytes: 0, report, isOlder };
  if (statOf(folder)) walk(folder, 'runtime', false, search);
  const { files, bytes } = search;
  if (files.length > MAX_RUNTIME_FILES) {
    report('runtime', isOlder ? 'olderTooManyFiles' : 'tooManyFiles', { count: files.length });
  }
  if (bytes > MAX_RUNTIME_BYTES) report('runtime', 'tooLarge');
  return files;
}

/** `isForeign`: others wrote it. Their comments and tests name addresses and keys that nobody uses. */
function walk(folder: string, name: string, isForeign: boolean, search: Search): void {
  const { report, files } = search;
  const entries = readdirSync(folder, { withFileTypes: true });
  const ofOthers = isForeign || isPythonLibrary(entries);
  for (const entry of entries) {
    const [path, where] = [join(folder, entry.name), `${name}/${entry.name}`];
    if (entry.isSymbolicLink()) report(where, 'link');
    else if (entry.isDirectory()) walk(path, where, ofOthers || isPackages(entry.name), search);
    else if (!entry.isFile()) report(where, 'specialFile');
    else {
      const stats = lstatSync(path);
      files.push(where);
      search.bytes += stats.size;
      if (ofOthers) continue;
      if (KEY_FILE.test(entry.name)) report(where, 'keyFile');
      else if (SOURCE.test(entry.name) && stats.size <= MAX_SEARCHED_BYTES) {
        const isOwn = () => OWN_PLACE.test(readFileSync(path, 'utf8'));
        const why = search.isOlder ? 'olderOwnPlace' : 'ownPlace';
        if (learnOnce(path, stats, 'namesOwnPlace', isOwn)) report(where, why);
      }
    }
  }
}
