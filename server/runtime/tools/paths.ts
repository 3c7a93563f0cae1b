import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { refuseStrangeName } from '../../shared/refuseStrangeName.ts';
import { isInMailFolder, isOwnRecord, leadsInto } from '../../storage/places.ts';
import { SYSTEM_DIRS } from '../../storage/runsByItself.ts';

/** What every tool that takes a path tells the model about it. */
export const PATH_RULE_NOTE =
  ' Paths may use / or \\ on any platform, and ~ expands to the user home directory.';

/** The absolute path that a model means. Refused are ways upwards, the system's own folders and the workbench's records. */
export function resolveAllowed(filePath: unknown): string {
  if (typeof filePath !== 'string' || !filePath) throw new Error('a path is required');
  const parts = filePath.split(/[/\\]/);
  if (parts.includes('..')) throw new Error('Access denied: path traversal');
  const path = parts.join(sep);
  const resolved = asStored(path.startsWith('~') ? join(homedir(), path.slice(1)) : resolve(path));
  refuseStrangeName(resolved);
  const isProtected = SYSTEM_DIRS.some(folder => resolved === folder || resolved.startsWith(folder + sep));
  if (isProtected || leadsInto(resolved, ...SYSTEM_DIRS)) throw new Error('Access denied: system path');
  // Agents read mail with their mail tools, where the user decides what they see.
  if (isInMailFolder(resolved)) throw new Error('Access denied: mail');
  if (isOwnRecord(resolved)) throw new Error('Access denied: settings and records of the workbench');
  return resolved;
}

/** Names from Macs may have letters apart from their accents, as no model writes them: a path leads to what is there. */
function asStored(path: string): string {
  if (/^[\x00-\x7f]*$/.test(path) || existsSync(path)) return path;
  const folder = asStored(dirname(path));
  const name = basename(path).normalize('NFC');
  return join(folder, namesIn(folder).find(there => there.normalize('NFC') === name) ?? basename(path));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
