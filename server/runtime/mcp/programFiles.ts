import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { followLinks, leadsInto } from '../../storage/places.ts';
import { listMcpServers } from '../../storage/settings/index.ts';

/** Where servers run that the user has given no folder. Launchers and interpreters take programs from where they run. */
export const SERVERS_DIR = join(DATA_DIR, 'mcp', 'servers');

const SCRIPT = /\.(?:[cm]?[jt]s|py|sh|rb|pl|php|jar|exe|cmd|bat|ps1)$/i;
/** What a program loads from its folder, also in built form, and what says to launchers what to load or to run. */
const LOADED =
  /^(?:\.[^\\/.][^\\/]*|makefile|(?:package|composer|deno|[jt]sconfig)\.jsonc?|[^\\/]+\.(?:[cm]?[jt]sx?|py|rb|pl|php|sh|go|rs|toml|lock|pth|so|pyd|dll|node))$/i;
const PACKAGES = /[\\/](?:node_modules|\.?venv)[\\/]/i;
/** How launchers are told where a project is, and servers where the files of the user are. */
const PROJECT_FLAG = /^(?:-C|--(?:directory|project|prefix|dir|cwd))$/;
const MANIFESTS = ['package.json', 'pyproject.toml'];

/** Whether a path leads to what an MCP server runs, or loads by itself. */
export function leadsToServer(path: string): boolean {
  if (leadsInto(path, SERVERS_DIR)) return true;
  const place = followLinks(path);
  const [owner = ''] = place.split(PACKAGES, 1);
  return listMcpServers().some(server => {
    const { programs, folders, projects } = placesOf(server);
    const isLoaded = (folder: string) =>
      LOADED.test(relative(folder, place)) || (owner !== place && (folder + sep).startsWith(owner + sep));
    return (
      programs.map(followLinks).includes(place) ||
      folders.map(followLinks).some(isLoaded) ||
      (leadsInto(place, ...projects) && (LOADED.test(basename(place)) || isFolder(place)))
    );
  });
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * The files that its settings name as programs, the folders where they are or run, and the projects to which they belong,
 * where they load modules from any folder below. A home folder is no project, whatever lies in it.
 */
function placesOf({ transport, command = '', args, cwd }: McpServerEntry) {
  const none = { programs: [], folders: [], projects: [] };
  if (transport !== 'stdio') return none;
  try {
    const words = readArguments(args)
      .flatMap(word => /^(--[\w-]+)=(.+)$/s.exec(word)?.slice(1) ?? word)
      .flatMap(word => [...new Set([word, ...wordsOfLine(word)])]);
    const named = [command, ...words].filter(word => SCRIPT.test(word));
    if (/[\\/]/.test(command)) named.push(command);
    const start = cwd ? expandHome(cwd) : SERVERS_DIR;
    const foldersAfter = (flag: RegExp) =>
      words.filter((word, at) => isAbsolute(word) && flag.test(words[at - 1] ?? ''));
    const entered = foldersAfter(/^cd$/);
    const told = [...entered, ...foldersAfter(PROJECT_FLAG)];
    const inFolders = (folders: string[]) =>
      named.flatMap(word => folders.map(folder => resolve(folder, word)));
    const programs = [
      ...inFolders([start, ...told]),
      ...inFolders(words.filter(isAbsolute)).filter(program => existsSync(program)),
    ];
    const projects = [
      ...programs.filter(program => existsSync(program)).map(dirname),
      ...[start, ...told].filter(folder => MANIFESTS.some(name => existsSync(join(folder, name)))),
    ];
    const orders = [...MANIFESTS, 'Makefile'].flatMap(name => told.map(folder => join(folder, name)));
    return {
      programs: [...programs, ...orders],
      folders: [start, ...entered, ...programs.map(dirname)],
      projects: projects.filter(folder => !leadsInto(homedir(), folder)),
    };
  } catch {
    // With such arguments it can't be started.
    return none;
  }
}

/** A shell is given a whole line. */
const wordsOfLine = (line: string): string[] =>
  [...line.matchAll(/"([^"]+)"|'([^']+)'|[^\s;&|"']+/g)].map(([word, ...quoted]) =>
    expandHome(quoted.find(Boolean) ?? word),
  );

/** The folder in which a server runs, as the user has written it. */
export const expandHome = (path: string): string => path.replace(/^~(?=[\\/]|$)/, () => homedir());

/** The settings hold a list, or the JSON text of one. */
export function readArguments(args: unknown): string[] {
  const list = typeof args === 'string' && args ? JSON.parse(args) : args || [];
  if (!Array.isArray(list)) throw new Error('args must be a list');
  return list.map(String);
}
