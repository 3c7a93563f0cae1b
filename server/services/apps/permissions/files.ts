import { homedir } from 'node:os';
import { isAbsolute, join, resolve, sep } from 'node:path';
import { SKILLS_DIR } from '../../../config.ts';
import { leadsToServer } from '../../../runtime/mcp/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppPermissions, FsScope } from '../../../shared/records/appPermissions.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { APP_DATA_ROOT, leadsToPrograms, workspaceDir } from '../../../storage/appWorkspace.ts';
import { followLinks, isOwnFile, isSecret, leadsInto } from '../../../storage/places.ts';
import { runsByItself } from '../../../storage/runsByItself.ts';
import { leadsToProject } from '../programs/ownProjects.ts';
import { effectiveGrants, scopesOf } from './effective.ts';
import { denied, invalid } from './refusals.ts';

/** Where a path of an app leads, and the folder through which the app may go there. */
export interface Place {
  file: string;
  folder: string;
}

/**
 * Where a path of the app really leads, if the app may go there: work on the answer, not on what was asked for. A
 * relative path means its own folder.
 */
export const checkFs = (job: Pick<Job, 'id' | 'appMeta'>, path: unknown, needWrite = false): string =>
  findPlace(job, path, needWrite).file;

export function findPlace(job: Pick<Job, 'id' | 'appMeta'>, path: unknown, needWrite = false): Place {
  const place = findOpenPlace(job, path, needWrite);
  // Programs run with the rights of the user, and the page of an app has those that the user has given it.
  if (needWrite && leadsToPrograms(place.file)) throw denied('programs', { path });
  if (needWrite && !leadsInto(place.file, workspaceDir(job.id)) && isUnmeant(place)) {
    throw denied('unmeant', { path });
  }
  return place;
}

/** A user may have moved these elsewhere, and left a link. */
const leadsToOwn = (path: string): boolean => isOwnFile(path) || leadsInto(path, SKILLS_DIR, APP_DATA_ROOT);

/** What runs, and what agents and other apps go by. */
const POWERFUL = [runsByItself, leadsToOwn, leadsToServer, leadsToProject];

/** A folder as large as the home also holds such files: nobody who has opened it has meant them. */
const isUnmeant = ({ file, folder }: Place): boolean => POWERFUL.some(leads => leads(file) && !leads(folder));

function findOpenPlace(job: Pick<Job, 'id' | 'appMeta'>, path: unknown, needWrite: boolean): Place {
  if (typeof path !== 'string' || !path.trim()) throw invalid('emptyPath');
  const scopes = effectiveGrants(job).fs.filter(({ access }) => !needWrite || access === 'read-write');
  const own = workspaceDir(job.id);
  if (!isAbsolute(path) && !path.startsWith('~')) {
    if (!scopes.some(scope => scope.path === 'workspace')) throw denied('ownFolder');
    const folder = followLinks(own);
    const file = followLinks(resolve(folder, path));
    if (!isWithin(file, folder)) throw denied('outsideOwnFolder', { path });
    return { file, folder };
  }
  const file = placeOf(path);
  const folders = scopes
    .map(scope => (scope.path === 'workspace' ? followLinks(own) : placeOf(scope.path)))
    .filter(folder => isWithin(file, folder))
    .sort((a, b) => b.length - a.length);
  // A granted folder may hold the workbench's own: its keys, mails and databases stay closed.
  if (!folders[0] || isSecret(file)) throw denied('outsideScopes', { path });
  return { file, folder: folders[0] };
}

const placeOf = (path: string): string => followLinks(resolve(expandHome(path)));

/** Where the folders are that an app asks for: its author may have written `/opt/desk/../../home`. */
export const placesOfFolders = (declared: AppPermissions): Record<string, string> =>
  Object.fromEntries(
    scopesOf(declared)
      .filter(({ path }) => path !== 'workspace')
      .map(({ path }) => [path, placeOf(path)]),
  );

/** The places where an app newly asks to write, by how it names them. */
export function placesToWrite(asked: unknown, before: unknown): [path: string, place: string][] {
  const written = (declared: unknown) => {
    const { fs } = isRecord(declared) ? (declared as AppPermissions) : {};
    return Object.entries(placesOfFolders({ fs: scopesOf({ fs }).filter(isWritten) }));
  };
  const known = written(before).map(([, place]) => place);
  // What is no whole path is refused for that, and leads nowhere.
  const isPlace = (path: string) => isAbsolute(path) || path.startsWith('~');
  return written(asked).filter(([path, place]) => isPlace(path) && !known.includes(place));
}

const isWritten = ({ access }: FsScope): boolean => access === 'read-write';

function expandHome(path: string): string {
  if (path === '~') return homedir();
  return path.startsWith('~/') ? join(homedir(), path.slice(2)) : path;
}

/** Whether two names stand for one folder. */
export const isSamePlace = (one: string, other: string): boolean =>
  one === other || (![one, other].includes('workspace') && placeOf(one) === placeOf(other));

/** Whether one of two folders is the other, or in it. */
export function overlap(one: string, other: string): boolean {
  if (one === other) return true;
  // The app's own folder is no part of what lies outside.
  if ([one, other].includes('workspace')) return false;
  const [a, b] = [placeOf(one), placeOf(other)];
  return isWithin(a, b) || isWithin(b, a);
}

const isWithin = (target: string, folder: string): boolean =>
  target === folder || target.startsWith(folder.endsWith(sep) ? folder : folder + sep);
