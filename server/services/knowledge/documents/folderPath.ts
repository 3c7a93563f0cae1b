import { isAbsolute } from 'node:path';
import { cleanFileName } from '../../../shared/rules/files/fileName.ts';

/** The names of a document's files, and of the folder that holds its attachments. */
export const CONTENT_FILE = 'README.md';
export const ASSETS = 'assets';

const MAX_FOLDER_DEPTH = 5;

/** A path from a client as the folder's own path, empty for the top; null when it can name no folder. */
export function cleanFolderPath(path: unknown): string | null {
  if (typeof path !== 'string' || !path.trim()) return '';
  if (isAbsolute(path)) return null;
  return joinNames(path, name => {
    const cleaned = cleanFileName(name);
    return cleaned === 'file' ? null : cleaned;
  });
}

/** The same for a path that an agent gives: slashes at its ends don't matter, and "file" is a name like others. */
export function cleanAgentFolderPath(path: unknown): string | null {
  if (typeof path !== 'string') return '';
  return joinNames(path, name => cleanFileName(name));
}

function joinNames(path: string, clean: (name: string) => string | null): string | null {
  const given = path
    .split('/')
    .map(name => name.trim())
    .filter(Boolean);
  if (given.length > MAX_FOLDER_DEPTH || given.some(name => name === '.' || name === '..')) return null;
  const names = given.map(clean);
  // What lies in a folder for attachments is never listed.
  return names.some(name => !name || name === ASSETS) ? null : names.join('/');
}

/** Where a document lies, as the search index knows it. */
export const logicalPath = (id: string, folder: string): string => `kb:${folder ? `${folder}/` : ''}${id}`;
