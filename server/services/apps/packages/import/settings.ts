import { randomUUID } from 'node:crypto';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { CrewDefinition, McpServerEntry } from '../../../../shared/records/runtime.ts';
import { listOf, loadRuntime, RUNTIME_FILE, saveRuntime } from '../../../../storage/settings/index.ts';
import { revisionOf } from '../../disk/revision.ts';
import type { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';
import { findSame, idForCopy } from './sameContent.ts';

export interface InstalledSettings {
  crewId: string | null;
  newCrew: CrewDefinition | null;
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
  const crews = listOf(config.crews);
  const crew = readCrew(source, ids);
  const sameCrew = crew && findSame(crew.id, { ids: crews.map(({ id }) => id), isSame: isCrew(crews, crew) });
  const isTaken = crews.some(({ id }) => id === crew?.id);
  const newCrew = crew && !sameCrew ? { ...crew, id: isTaken ? idForCopy(crew.id) : crew.id } : null;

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
  if (newCrew || servers.length > 0) {
    recovery.captureNow(RUNTIME_FILE);
    saveRuntime({ ...config, crews: newCrew ? [...crews, newCrew] : crews, mcpServers: all });
  }
  return { crewId: newCrew?.id ?? sameCrew ?? null, newCrew, servers };
}

export const packedServers = (source: AppPackage): McpServerEntry[] => {
  const servers = source.read('mcp-servers.json');
  return (Array.isArray(servers) ? servers : []).filter(
    (server): server is McpServerEntry => isRecord(server) && typeof server.name === 'string',
  );
};

/** One that only a workflow of the app has named is nobody's. */
export function readCrew(source: AppPackage, ids: InstalledIds): CrewDefinition | null {
  const crew = source.job.crewId ? (source.read('crew.json') as CrewDefinition | null) : null;
  if (!isRecord(crew) || typeof crew.id !== 'string') return null;
  const agent = (id: string) => ids.agent(id) ?? id;
  const { managerAgentId, memberSpeakModes } = crew;
  return {
    ...crew,
    agentIds: listOfTexts(crew.agentIds).map(agent),
    tasks: listOf(crew.tasks).map(task => ({ ...task, agentId: task.agentId && agent(task.agentId) })),
    ...(managerAgentId && { managerAgentId: agent(managerAgentId) }),
    ...(isRecord(memberSpeakModes) && {
      memberSpeakModes: Object.fromEntries(
        Object.entries(memberSpeakModes).map(([id, mode]) => [agent(id), mode]),
      ) as CrewDefinition['memberSpeakModes'],
    }),
  };
}

const listOfTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(item => typeof item === 'string') : [];

const isCrew = (crews: CrewDefinition[], crew: CrewDefinition) => (id: string) => {
  const content = (one?: CrewDefinition) => revisionOf({ ...one, id: '' });
  return content(crews.find(other => other.id === id)) === content(crew);
};
