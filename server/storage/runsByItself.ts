import { homedir } from 'node:os';
import { dirname, relative } from 'node:path';
import { PROGRAM_DIRS } from '../config.ts';
import { searchedFolders } from '../shared/programs/pathEnv.ts';
import { followLinks, isOwnFile, leadsInto } from './places.ts';

/** They hold the system's programs and settings. */
export const SYSTEM_DIRS = [
  '/usr',
  '/bin',
  '/sbin',
  '/etc',
  '/lib',
  '/lib64',
  '/boot',
  '/dev',
  '/proc',
  '/sys',
  '/var/log',
];

/**
 * What the system, a shell or other programs run or obey by themselves, as it lies in the home folder. On Windows the
 * folder for temporary files is among the hidden ones. Shells look for programs in `bin` once it is there.
 */
const IN_HOME =
  /^(\.(?!\.)|bin([\\/]|$)|appdata[\\/](?!local[\\/]temp[\\/])|library[\\/]launchagents[\\/]|documents[\\/](windows)?powershell[\\/])/i;

/** Git runs commands that the settings of a repository name, whatever it is asked for. */
const GIT = /[\\/]\.git([\\/]|$)/i;

/** Whether programs start, or are set up, by what lies at a path, without anybody asking for it. */
export const runsByItself = (path: string): boolean =>
  !isOwnFile(path) &&
  (leadsInto(path, ...PROGRAM_DIRS, ...SYSTEM_DIRS) ||
    searchedFolders()
      .map(followLinks)
      .includes(dirname(followLinks(path))) ||
    GIT.test(followLinks(path)) ||
    IN_HOME.test(relative(followLinks(homedir()), followLinks(path))));
