/*
 * Works with files by the extension of their name alone, never by their bytes. `readExtensions`
 * brings a list from the page into the form in which `fits` compares: lower case, with a dot in
 * front.
 */
import { extname } from 'node:path';
import { LocalFileFault } from './faults.ts';

const TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.pdf': 'application/pdf',
  '.json': 'application/json',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
};
const MAX_EXTENSIONS = 30;

const extensionOf = (name: string): string => extname(name).toLowerCase();

export const typeOf = (name: string): string => TYPES[extensionOf(name)] ?? 'application/octet-stream';

/** The extensions of the files that are shown; null for all files. */
export function readExtensions(extensions: unknown): string[] | null {
  // Null means no filter, whereas an empty list stays a list and fits no file.
  if (extensions === undefined || extensions === null) return null;
  if (!Array.isArray(extensions) || extensions.length > MAX_EXTENSIONS)
    throw new LocalFileFault('extensions');
  // `PNG` becomes `.png`. `.tar.gz` is refused, and could never fit anyway, as `extname` gives
  // only `.gz`. One bad entry refuses the whole list.
  return extensions.map(entry => {
    const extension = String(entry)
      .toLowerCase()
      .replace(/^(?!\.)/, '.');
    if (!/^\.[a-z0-9][a-z0-9+_-]{0,15}$/.test(extension)) throw new LocalFileFault('extensions');
    return extension;
  });
}

export const fits = (name: string, extensions: string[] | null): boolean =>
  extensions === null || extensions.includes(extensionOf(name));
