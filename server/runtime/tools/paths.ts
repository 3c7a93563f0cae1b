import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, parse, resolve, sep } from 'node:path';
import { UPLOADS_DIR } from '../../config.ts';
import { refuseStrangeName } from '../../shared/refuseStrangeName.ts';
import { isInMailFolder, isOwnRecord, leadsInto, pathThatIsThere } from '../../storage/places.ts';
import { SYSTEM_DIRS } from '../../storage/runsByItself.ts';
import { ToolRefusal } from './definition.ts';

/** What every tool that takes a path tells the model about it. */
export const PATH_RULE_NOTE =
  ' Paths may use / or \\ on any platform, and ~ expands to the user home directory.';

/** The absolute path that a model means. Refused are ways upwards, the system's own folders and the workbench's records. */
export function resolveAllowed(
  filePath: unknown,
  what: 'File' | 'Directory' = 'File',
  find = (path: string) => path,
): string {
  if (typeof filePath !== 'string' || !filePath) throw new Error('a path is required');
  const parts = filePath.split(/[/\\]/);
  if (parts.includes('..')) throw new Error('Access denied: path traversal');
  const path = parts.join(sep);
  const meant = find(resolve(path.startsWith('~') ? join(homedir(), path.slice(1)) : path));
  const { root } = parse(meant);
  // Each question to a network share that is switched off takes seconds, in which nobody else gets an answer.
  if (!isThere(root)) throw new ToolRefusal(`${what} not found: ${meant} (${root} can't be reached)`);
  const resolved = asStored(meant);
  refuseStrangeName(resolved);
  const isProtected = SYSTEM_DIRS.some(folder => resolved === folder || resolved.startsWith(folder + sep));
  if (isProtected || leadsInto(resolved, ...SYSTEM_DIRS)) throw new Error('Access denied: system path');
  // Agents read mail with their mail tools, where the user decides what they see.
  if (isInMailFolder(resolved)) throw new Error('Access denied: mail');
  if (isOwnRecord(resolved)) throw new Error('Access denied: settings and records of the workbench');
  return resolved;
}

/**
 * The same for what is there already: messages may name an upload by a former data directory. Of their own files, agents
 * learn that they aren't there any more: they would write them anew beside the current ones.
 */
export const resolveExisting = (filePath: unknown, what?: 'File' | 'Directory'): string =>
  resolveAllowed(filePath, what, path => {
    const current = pathThatIsThere(path);
    return current.startsWith(UPLOADS_DIR + sep) ? current : path;
  });

/** Who may not look into a drive or a share may still open what is in it. */
function isThere(root: string): boolean {
  // The long form of a share, as in `\\?\UNC\server\share`, is no root that could be asked for.
  if (/^\\\\[?.]\\/.test(root)) return true;
  try {
    return statSync(root, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    return /^(EPERM|EACCES)$/.test((error as NodeJS.ErrnoException).code ?? '');
  }
}

/** Names from Macs may have letters apart from their accents, as no model writes them: a path leads to what is there. */
function asStored(path: string): string {
  if (/^[\x00-\x7f]*$/.test(path) || path === dirname(path) || existsSync(path)) return path;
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
