/*
 * Lists, creates, changes and deletes agents, whose personas are kept in files. Each change is
 * written to storage first and then broadcast, so that a client that reloads on the event finds
 * the new state. Agents leave here with their API key masked, and a mask that comes back in is
 * never stored as a key.
 */
import { broadcast } from '../../events/sse.ts';
import { keepNameOnMap, renameOnMap } from '../../models/map/lastNames.ts';
import { nextNumberedId } from '../../shared/nextNumber.ts';
import type { AgentPersona, AgentRecord } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { MASK } from '../../shared/rules/mask.ts';
import {
  agentIds,
  deletePersonaFile,
  parseAgentMd,
  type StoredAgent,
  usedAgentIds,
  writeAgentMd,
} from '../../storage/personas/index.ts';
import { listOf, loadRuntime } from '../../storage/settings/index.ts';

type AgentInput = Record<string, unknown>;

/**
 * Until a probe is set, every agent counts as idle.
 */
let isBusy: (agentId: string) => unknown = () => false;

/** The chat service says here which agents have a turn queued or running. */
export function setBusyProbe(probe: (agentId: string) => unknown): void {
  isBusy = probe;
}

export function listAgents(): AgentRecord[] {
  return agentIds()
    .sort()
    .flatMap(id => {
      const persona = parseAgentMd(id);
      // An id whose file yields no persona is left out of the list.
      if (!persona) return [];
      const status = isBusy(id) ? 'busy' : 'idle';
      return [{ ...withoutKey({ ...persona, id }), status, connected: true, framework: 'crewai' }];
    });
}

export function createAgent(input: AgentInput): StoredAgent {
  for (const field of ['name', 'role', 'goal']) {
    const value = input[field];
    if (typeof value !== 'string' || !value.trim()) throw new Refusal(422, `Field required: ${field}`);
  }
  // Ids known to the persona storage and ids in the runtime settings both count as taken.
  const id = nextNumberedId('agent-', [
    ...usedAgentIds(),
    ...listOf(loadRuntime().agents).map(agent => String(agent.id)),
  ]);
  const text = (field: string) => String(input[field] ?? '');
  // A mask stands for no key here, since a new agent has no stored one to fall back on. Delegation
  // and memory are on unless the input is exactly `false`, and a `maxIter` of 0 or of no number
  // becomes 25.
  const agent: StoredAgent = {
    id,
    name: text('name'),
    role: text('role'),
    goal: text('goal'),
    backstory: text('backstory'),
    experience: text('experience'),
    tools: Array.isArray(input.tools) ? input.tools : [],
    llm: text('llm'),
    llmId: text('llmId') || null,
    llmUrl: text('llmUrl'),
    llmApiKey: input.llmApiKey === MASK ? '' : text('llmApiKey'),
    llmProvider: text('llmProvider'),
    department: text('department'),
    allowDelegation: input.allowDelegation !== false,
    maxIter: Number(input.maxIter) || 25,
    memory: input.memory !== false,
    allowScriptExecution: scriptPermission(input.allowScriptExecution) || 'allow_all',
    contextLength: Number(input.contextLength) || null,
  };
  console.log(`[Config] 创建 Agent: ${id}（${agent.name}）`);
  writeAgentMd(agent);
  broadcast('agent_created', { id });
  return withoutKey(agent);
}

export function updateAgent(id: string, patch: AgentInput): StoredAgent {
  const stored = parseAgentMd(id);
  if (!stored) throw new Refusal(404, 'Agent not found');
  // The id comes last, so a patch can't move the agent to another file.
  const agent = { ...stored, ...patch, id } as StoredAgent;
  // The client sends back the mask it was shown when the key is unchanged; without this line the
  // mask would replace the real key.
  if (patch.llmApiKey === MASK) agent.llmApiKey = stored.llmApiKey;
  agent.allowScriptExecution = scriptPermission(agent.allowScriptExecution);
  console.log(`[Config] 更新 Agent: ${id}`);
  writeAgentMd(agent);
  // `stored` still holds the name from before the patch.
  renameOnMap(id, String(stored.name ?? ''), String(agent.name ?? ''));
  broadcast('agent_updated', { id });
  return withoutKey(agent);
}

/**
 * Refuses with 400 while a crew lists the agent, so that no crew is left pointing to a missing
 * one.
 */
export function deleteAgent(id: string): void {
  const crew = listOf(loadRuntime().crews).find(({ agentIds }) => agentIds?.includes(id));
  if (crew) {
    throw new Refusal(
      400,
      `Agent belongs to crew '${crew.name}' and cannot be deleted. Remove from crew first.`,
      { code: 'AGENT_IN_CREW', details: { name: crew.name }, form: 'detail' },
    );
  }
  // Must come before the deletion, because the name is read from the persona file.
  keepNameOnMap(id, String(parseAgentMd(id)?.name ?? ''));
  deletePersonaFile(id);
  console.log(`[Config] 删除 Agent: ${id}`);
  broadcast('agent_deleted', { id, pureId: id });
}

/**
 * Returns a masked copy and leaves the given agent as it is. An empty key stays empty, which tells
 * a client that none is set.
 */
function withoutKey<T extends AgentPersona>(agent: T): T {
  return agent.llmApiKey ? { ...agent, llmApiKey: MASK } : agent;
}

/** Older clients send whether scripts are allowed as yes or no. */
function scriptPermission(value: unknown): AgentPersona['allowScriptExecution'] {
  if (typeof value === 'boolean') return value ? 'allow_all' : 'disabled';
  return value as AgentPersona['allowScriptExecution'];
}
