import { randomUUID } from 'node:crypto';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { McpServerEntry } from '../../../../shared/records/runtime.ts';
import { listOf, loadRuntime, RUNTIME_FILE, saveRuntime } from '../../../../storage/settings/index.ts';
import { type InstalledCrew, installCrew } from './crew.ts';
import type { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';

export interface InstalledSettings extends InstalledCrew {
  servers: { server: McpServerEntry; isNew: boolean }[];
}

/**
 * Adds the crew and the MCP servers of a package to the settings, which agents and users may change too: nothing waits
 * here, and a failure of what follows at once brings them back as they were.
 */
export function installSettings(
  source: AppPackage,
  wantsOverwrite: (item: string) => boolean,
  recovery: ImportRecovery,
  ids: InstalledIds,
): InstalledSettings {
  const config = loadRuntime();
  const { crews, ...crew } = installCrew(source, listOf(config.crews), ids);
  const all = [...listOf(config.mcpServers)];
  const servers: InstalledSettings['servers'] = [];
  for (const packed of packedServers(source)) {
    const index = all.findIndex(({ name }) => name === packed.name);
    const local = all[index];
    if (local && !wantsOverwrite(`mcp:${packed.name}`)) continue;
    const isFree = packed.id && !all.some(({ id }) => id === packed.id);
    const id = local?.id ?? (isFree ? packed.id : `mcp-${randomUUID().slice(0, 8)}`);
    const allowedAgents = packed.allowedAgents?.map(agent => ids.agent(agent) ?? agent);
    // It is a program, or an address that hears what agents ask: the user switches it on.
    const server = { ...packed, id, enabled: false, ...(allowedAgents && { allowedAgents }) };
    if (local) all[index] = server;
    else all.push(server);
    servers.push({ server, isNew: !local });
  }
  if (crew.newCrew || servers.length > 0) {
    recovery.captureNow(RUNTIME_FILE);
    saveRuntime({ ...config, crews, mcpServers: all });
  }
  return { ...crew, servers };
}

export const packedServers = (source: AppPackage): McpServerEntry[] => {
  const servers = source.read('mcp-servers.json');
  return (Array.isArray(servers) ? servers : []).filter(
    (server): server is McpServerEntry => isRecord(server) && typeof server.name === 'string',
  );
};
