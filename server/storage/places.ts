import { existsSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { CONFIG_DIR, DATA_DIR, DB_FILE, DOCS_DIR, LIBRARIES_DIR, UPLOADS_DIR } from '../config.ts';
import { isNoSuchFile } from '../shared/isNoSuchFile.ts';

const AGENTS_DIR = join(DATA_DIR, 'agents');
const MAIL_DIR = join(DATA_DIR, 'mail');
/** The official tools of the chat platforms keep their tokens there. */
const CONNECTORS_DIR = join(DATA_DIR, 'connectors');
const OWN_RECORDS = [CONFIG_DIR, join(DATA_DIR, 'litellm-proxy'), dirname(DB_FILE), MAIL_DIR, CONNECTORS_DIR];
/** A user may have moved each of these to another disk, and left a link. */
const OWN_PLACES = [DATA_DIR, UPLOADS_DIR, DOCS_DIR, LIBRARIES_DIR];

/** Where a path may come to a folder of the data directory whose files messages name. */
const NAMED_FOLDER = /(?<=[\\/])(?=(?:uploads|workspace|app-data)[\\/])/g;

/**
 * Where a file is that a message names. Messages keep whole paths, which are those of a former data directory once the
 * user has moved it. That may still be there, beside its copy.
 */
export function currentPath(path: string): string {
  const places = [...path.matchAll(NAMED_FOLDER)].map(({ index }) =>
    join(DATA_DIR, ...path.slice(index).split(/[\\/]/)),
  );
  const place = places.find(place => existsSync(place));
  if (!place) return path;
  // What was uploaded never changes. Of anything else, the former one may be meant as long as it is there.
  return place.startsWith(UPLOADS_DIR + sep) || !existsSync(path) ? place : path;
}

/** The same for a path that may lead anywhere on the computer: a file that is there is the one that is meant. */
export function pathThatIsThere(path: string): string {
  const current = currentPath(path);
  return current !== path && existsSync(path) ? path : current;
}

/** Whether an absolute path leads to the user's mail and its passwords, which are opened by the mail service alone. */
export const isInMailFolder = (path: string): boolean => leadsInto(path, MAIL_DIR);

/** Whether a path leads into the data directory. */
export const isOwnFile = (path: string): boolean => leadsInto(path, ...OWN_PLACES);

/**
 * Whether a path leads to keys, passwords or a database, which nobody is ever sent. Personas count, as they may name a
 * model of their own, with its key.
 */
export const isSecret = (path: string): boolean => isOwnRecord(path) || leadsInto(path, AGENTS_DIR);

/** Whether a path leads to what the workbench alone reads and writes: its settings, databases and mail. */
export function isOwnRecord(path: string): boolean {
  const isDatabase = /^[^/\\]+\.db\b[^/\\]*$/.test(relative(followLinks(DATA_DIR), followLinks(path)));
  return isDatabase || leadsInto(path, ...OWN_RECORDS);
}

/** Whether a path leads to one of the folders or into it, by whatever links. */
export function leadsInto(path: string, ...folders: string[]): boolean {
  const place = followLinks(path);
  return folders.map(followLinks).some(folder => place === folder || place.startsWith(folder + sep));
}

/** Where a path leads, be there a file or not; file systems that ignore case know the name by one spelling. */
export function followLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if (dirname(path) === path) return path;
    const folder = followLinks(dirname(path));
    const target = isNoSuchFile(error) && targetOf(path);
    return target ? followLinks(resolve(folder, target)) : join(folder, basename(path));
  }
}

/** Where a link points that leads to nothing yet. */
function targetOf(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
