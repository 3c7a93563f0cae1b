import { randomUUID } from 'node:crypto';
import { broadcast } from '../../../events/sse.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import { leadsHere } from '../../../shared/loopback.ts';
import type { AgentPersona, McpServerEntry } from '../../../shared/records/runtime.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { agentIds, parseAgentMd } from '../../../storage/personas/index.ts';
import { listOf, loadRuntime, saveRuntime } from '../../../storage/settings/index.ts';
import { invalidateCache, isAllowed, TRANSPORTS, withoutValues } from '../../mcp/index.ts';
import {
  answer,
  parameters,
  refuseUnknown,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
  withFlags,
  yesOrNo,
} from '../definition.ts';
import { isListOf, isTextRecord, jsonOf, piecesOf } from '../jsonArguments.ts';

/** The list of MCP servers that the settings screen edits too; what changes in it counts from the next turn on. */
export const mcpServerTools: ToolFamily = ({ agentId, agent }) => ({
  list_mcp_servers: {
    gate: 'listed',
    description:
      'List the configured MCP servers with transport, enabled or disabled configuration and allowed agents. This is saved configuration, not a live connection or health check.',
    parameters: parameters({}),
    execute: () => listOf(loadRuntime().mcpServers).map(describe).join('\n') || 'No MCP servers configured.',
  },

  add_mcp_server: {
    gate: 'listed',
    description:
      'Register a new MCP server so that its tools can be discovered on later agent turns. Saving proves no connectivity, and new tools are not added to the current turn.',
    parameters: parameters(
      { name: TEXT, transport: { ...TEXT, enum: TRANSPORTS } },
      {
        url: { ...TEXT, description: 'sse / http 必填' },
        command: { ...TEXT, description: 'stdio 必填' },
        args_json: { ...TEXT, description: 'stdio 启动参数，JSON 数组' },
        env_json: { ...TEXT, description: 'stdio 环境变量，JSON 对象（如 API Key）' },
        cwd: { ...TEXT, description: 'stdio 工作目录（可选）' },
        headers_json: { ...TEXT, description: 'sse / http 请求头，JSON 对象（如鉴权）' },
        allowed_agents: { ...TEXT, description: '允许使用的 agent id，逗号分隔，留空为全部' },
      },
    ),
    execute: args =>
      answer('Error adding MCP server', async () => {
        await refuseOwnAddress(args.url);
        const name = textOf(args.name);
        const config = loadRuntime();
        const servers = listOf(config.mcpServers);
        if (servers.some(server => server.name === name)) {
          throw new ToolRefusal(`MCP server '${name}' already exists.`);
        }
        const server: McpServerEntry = {
          id: randomUUID(),
          name,
          transport: textOf(args.transport),
          url: textOf(args.url),
          command: textOf(args.command),
          args: jsonOf(args, 'args_json', isListOf(isText), 'a JSON array of texts') ?? [],
          env: jsonOf(args, 'env_json', isTextRecord, 'a JSON object of texts') ?? {},
          cwd: textOf(args.cwd),
          headers: jsonOf(args, 'headers_json', isTextRecord, 'a JSON object of texts') ?? {},
          enabled: true,
          allowedAgents: piecesOf(args.allowed_agents).filter(Boolean).map(idOfAgent),
        };
        refuseProgram(agent, server);
        saveRuntime({ ...config, mcpServers: [...servers, server] });
        invalidateCache();
        broadcast('mcp_updated', { action: 'created', server: withoutValues(server) });
        return `MCP server '${name}' added.`;
      }),
  },

  update_mcp_server: {
    gate: 'listed',
    description:
      'Update an existing MCP server by name. updates_json is a JSON object of the fields to change; check the result with list_mcp_servers. Enabled configuration is no health check, and new tools are discovered on later agent turns.',
    parameters: parameters({
      name: TEXT,
      updates_json: {
        ...TEXT,
        description: `Any of ${Object.keys(FIELDS).join(', ')}. Variables in env and headers that you leave out stay`,
      },
    }),
    execute: args =>
      answer('Error updating MCP server', async () => {
        const written = jsonOf(args, 'updates_json', isServerChange, SERVER_CHANGE);
        if (!written) throw new ToolRefusal(`updates_json is missing. It is ${SERVER_CHANGE}`);
        const updates = withFlags('enabled')(written) as typeof written;
        await refuseOwnAddress(updates.url);
        const name = textOf(args.name);
        const config = loadRuntime();
        const servers = listOf(config.mcpServers);
        const stored = servers.find(server => server.name === name);
        if (!stored) throw new ToolRefusal(`MCP server '${name}' not found.`);
        refusePermission(agentId, stored, updates);
        refuseUnknown(Object.keys(updates), Object.keys(FIELDS), {
          whose: 'an MCP server has',
          listed: 'Its fields:',
        });
        refuseTaken(servers, stored, updates);
        const server = withChanges(stored, updates);
        refuseProgram(agent, stored, server);
        const isElsewhere = hasHeaders(stored) && !updates.headers && hostOf(stored) !== hostOf(server);
        // They hold keys, which are for the old address alone.
        if (isElsewhere) server.headers = {};
        saveRuntime({ ...config, mcpServers: servers.map(other => (other === stored ? server : other)) });
        invalidateCache();
        broadcast('mcp_updated', { action: 'updated', serverId: server.id, server: withoutValues(server) });
        const note = isElsewhere ? ' Its headers were for the old address, and are gone: pass new ones.' : '';
        return `MCP server '${name}' updated.${note}`;
      }),
  },
});

const describe = ({ name, id, transport, enabled, allowedAgents = [] }: McpServerEntry): string =>
  `- ${name} (id: ${id}): transport=${transport || 'sse'}, ${enabled === false ? 'disabled' : 'enabled'}, allowedAgents=${allowedAgents.join(',') || 'all'}`;

/** Agents can't see the values of variables and headers: those that they don't name stay. */
function withChanges(stored: McpServerEntry, updates: Partial<McpServerEntry>): McpServerEntry {
  const { env, headers, allowedAgents } = updates;
  const isSameHost = hostOf(stored) === hostOf({ ...stored, ...updates });
  return {
    ...stored,
    ...updates,
    ...(allowedAgents && { allowedAgents: allowedAgents.map(idOfAgent) }),
    ...(env && { env: { ...stored.env, ...env } }),
    ...(headers && isSameHost && { headers: { ...stored.headers, ...headers } }),
  };
}

/** Agents know each other by their names, too. */
function idOfAgent(given: string): string {
  const reference = given.trim();
  const ids = agentIds();
  if (ids.includes(bare(reference))) return reference;
  const named = ids.find(id => parseAgentMd(id)?.name === reference);
  if (named) return named;
  throw new ToolRefusal(`there is no agent "${reference}". Agents: ${ids.join(', ')}`);
}

const hasHeaders = ({ headers }: McpServerEntry): boolean => Object.keys(headers ?? {}).length > 0;
const hostOf = ({ url = '' }: McpServerEntry): string => URL.parse(url)?.origin ?? url;

/** A server over stdio is a program, which an agent without scripts would otherwise start at its next turn. */
function refuseProgram(agent: AgentPersona | null, ...servers: McpServerEntry[]): void {
  const startsProgram = servers.some(({ transport }) => transport?.toLowerCase() === 'stdio');
  if (startsProgram && agent?.allowScriptExecution === 'disabled') {
    throw new ToolRefusal(
      'you may not run scripts, and this MCP server starts a program. Ask the user to configure it.',
    );
  }
}

/** Calls of tools would count as the user's there. */
async function refuseOwnAddress(url: unknown): Promise<void> {
  if (await leadsHere(textOf(url))) {
    throw new ToolRefusal('this address leads to the workbench itself, which is no MCP server.');
  }
}

/** Calls go to the first server of an id. */
function refuseTaken(
  servers: McpServerEntry[],
  stored: McpServerEntry,
  { id, name }: Partial<McpServerEntry>,
): void {
  const taken = servers.find(server => server !== stored && (server.id === id || server.name === name));
  if (taken) throw new ToolRefusal(`MCP server '${taken.name}' (id: ${taken.id}) already exists.`);
}

/** Who may use a server, and its keys, is up to the user. */
function refusePermission(agentId: string, stored: McpServerEntry, updates: Partial<McpServerEntry>): void {
  if (!isAllowed(stored, agentId)) {
    const { name, allowedAgents = [] } = stored;
    throw new ToolRefusal(
      `you may not use '${name}', and only the user decides who may. It is for ${allowedAgents.join(', ')}.`,
    );
  }
  if (updates.enabled && stored.enabled === false) {
    throw new ToolRefusal(`'${stored.name}' is switched off, and only the user switches it on again.`);
  }
}

const SERVER_CHANGE = `a JSON object with texts in name, transport (${TRANSPORTS.join(', ')}), url, command and cwd, objects of texts in env and headers, arrays of texts in args and allowedAgents, and a boolean in enabled`;

const FIELDS: { [Field in keyof McpServerEntry]: (value: unknown) => boolean } = {
  id: value => isText(value) && value !== '',
  name: value => isText(value) && value !== '',
  transport: value => TRANSPORTS.includes(value as string),
  url: isText,
  command: isText,
  cwd: isText,
  env: isTextRecord,
  headers: isTextRecord,
  args: isListOf(isText),
  allowedAgents: isListOf(isText),
  enabled: value => typeof yesOrNo(value) === 'boolean',
};

const isServerChange = (value: unknown): value is Partial<McpServerEntry> =>
  isRecord(value) &&
  Object.entries(value).every(([field, member]) => FIELDS[field as keyof McpServerEntry]?.(member) ?? true);
