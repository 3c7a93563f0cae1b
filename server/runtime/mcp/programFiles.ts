import { join, resolve } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { leadsInto } from '../../storage/places.ts';
import { listMcpServers } from '../../storage/settings/index.ts';

/** Where servers run that the user has given no folder. Launchers and interpreters take programs from where they run. */
export const SERVERS_DIR = join(DATA_DIR, 'mcp', 'servers');

const SCRIPT = /\.(?:[cm]?[jt]s|py|sh|rb|pl|php|jar|exe|cmd|bat|ps1)$/i;

/** Whether a path leads to what an MCP server runs. */
export const leadsToServer = (path: string): boolean =>
  leadsInto(path, SERVERS_DIR, ...listMcpServers().flatMap(scriptsOf));

/** The files that its settings name as programs. */
function scriptsOf({ transport, command, args, cwd }: McpServerEntry): string[] {
  if (transport !== 'stdio') return [];
  try {
    const words = [command ?? '', ...readArguments(args)].filter(word => SCRIPT.test(word));
    return words.map(word => resolve(cwd || SERVERS_DIR, word));
  } catch {
    // With such arguments it can't be started.
    return [];
  }
}

/** The settings hold a list, or the JSON text of one. */
export function readArguments(args: unknown): string[] {
  const list = typeof args === 'string' && args ? JSON.parse(args) : args || [];
  if (!Array.isArray(list)) throw new Error('args must be a list');
  return list.map(String);
}
