import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { followLinks, leadsInto } from '../../storage/places.ts';
import { listMcpServers } from '../../storage/settings/index.ts';

/** Where servers run that the user has given no folder. Launchers and interpreters take programs from where they run. */
export const SERVERS_DIR = join(DATA_DIR, 'mcp', 'servers');

const SCRIPT = /\.(?:[cm]?[jt]s|py|sh|rb|pl|php|jar|exe|cmd|bat|ps1)$/i;

/** Whether a path leads to what an MCP server runs, or to a script beside it, which that may load. */
export function leadsToServer(path: string): boolean {
  if (leadsInto(path, SERVERS_DIR)) return true;
  const programs = listMcpServers().flatMap(programsOf).map(followLinks);
  const place = followLinks(path);
  return programs.some(
    program => program === place || (SCRIPT.test(place) && dirname(program) === dirname(place)),
  );
}

/** The files that its settings name as programs. */
function programsOf({ transport, command = '', args, cwd }: McpServerEntry): string[] {
  if (transport !== 'stdio') return [];
  try {
    const words = readArguments(args);
    const programs = [command, ...words].filter(word => SCRIPT.test(word));
    if (/[\\/]/.test(command)) programs.push(command);
    // Launchers are told the folder of a program by an argument of its own.
    const folders = [cwd ? expandHome(cwd) : SERVERS_DIR, ...words.filter(isAbsolute)];
    return programs.flatMap(program => folders.map(folder => resolve(folder, program)));
  } catch {
    // With such arguments it can't be started.
    return [];
  }
}

/** The folder in which a server runs, as the user has written it. */
export const expandHome = (path: string): string => path.replace(/^~(?=[\\/]|$)/, () => homedir());

/** The settings hold a list, or the JSON text of one. */
export function readArguments(args: unknown): string[] {
  const list = typeof args === 'string' && args ? JSON.parse(args) : args || [];
  if (!Array.isArray(list)) throw new Error('args must be a list');
  return list.map(String);
}
