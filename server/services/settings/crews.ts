/*
 * Keeps the crews, which are a list inside the runtime settings. Each change loads the settings,
 * puts a new list into a copy, saves the whole and then tells the clients by a crew_updated event.
 * The checks come before the save, so a refused change leaves the file and the clients untouched.
 */
import { randomBytes } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { CrewDefinition, CrewRecord } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { listOf, loadRuntime, saveRuntime } from '../../storage/settings/index.ts';
import { listAgents } from '../agents/index.ts';

/**
 * Fills the gaps of stored crews with defaults, without writing them back. An agent that no longer
 * exists stays in agentIds but drops out of members, so the two lists can differ in length.
 */
export function listCrews(): CrewRecord[] {
  const agents = new Map(listAgents().map(({ id, name, role }) => [id, { id, name, role }]));
  return listOf(loadRuntime().crews).map(crew => {
    const agentIds = crew.agentIds ?? [];
    return {
      id: crew.id,
      name: crew.name,
      description: crew.description ?? '',
      agentIds,
      members: agentIds.flatMap(id => agents.get(id) ?? []),
      tasks: crew.tasks ?? [],
      process: crew.process ?? 'sequential',
      managerAgentId: crew.managerAgentId ?? null,
      memory: crew.memory !== false,
      maxIterations: crew.maxIterations ?? 25,
      planning: Boolean(crew.planning),
      cache: crew.cache !== false,
      memberSpeakModes: crew.memberSpeakModes ?? {},
    };
  });
}

/**
 * Turns loose input into a full record: any process but hierarchical becomes sequential, and
 * maxIterations falls back to 25 for 0 as well as for text that is no number. Memory and cache are
 * on unless they are exactly false.
 */
export function createCrew(input: Record<string, unknown>): CrewDefinition {
  if (isBlank(input.name)) throw nameMissing();
  if (isEmpty(input.agentIds)) throw membersMissing();
  if (lacksManager(input)) throw managerMissing();
  const crew: CrewDefinition = {
    id: newCrewId(),
    name: String(input.name).trim(),
    description: String(input.description ?? ''),
    agentIds: input.agentIds as string[],
    tasks: Array.isArray(input.tasks) ? input.tasks : [],
    process: input.process === 'hierarchical' ? 'hierarchical' : 'sequential',
    managerAgentId: input.managerAgentId ? String(input.managerAgentId) : null,
    memory: input.memory !== false,
    maxIterations: Number(input.maxIterations) || 25,
    planning: Boolean(input.planning),
    cache: input.cache !== false,
    memberSpeakModes: isRecord(input.memberSpeakModes)
      ? (input.memberSpeakModes as CrewDefinition['memberSpeakModes'])
      : {},
  };
  const config = loadRuntime();
  console.log(`[Config] 创建 Crew: ${crew.id}（${crew.name}）`);
  saveRuntime({ ...config, crews: [...listOf(config.crews), crew] });
  broadcast('crew_updated', { action: 'created', crew });
  return crew;
}

export function updateCrew(id: string, patch: Record<string, unknown>): CrewDefinition {
  const config = loadRuntime();
  const crews = listOf(config.crews);
  const stored = crews.find(crew => crew.id === id);
  if (!stored) throw new Refusal(404, 'Crew not found', { form: 'detail' });

  // The id comes last, so a patch can't change it. Fields are replaced whole: a patch with
  // memberSpeakModes drops the modes that it doesn't repeat.
  const crew: CrewDefinition = { ...stored, ...patch, id };
  // Tested on the merged crew, since a patch may name only the process while the manager is
  // already stored, or clear the manager of a hierarchical crew.
  if (lacksManager(crew)) throw managerMissing();
  // Crews of older releases may lack a name or a member list; a change elsewhere is no reason to refuse them.
  if (crew.name !== undefined && isBlank(crew.name)) throw nameMissing();
  if (crew.agentIds !== undefined && isEmpty(crew.agentIds)) throw membersMissing();
  console.log(`[Config] 更新 Crew: ${id}`);
  saveRuntime({ ...config, crews: crews.map(other => (other === stored ? crew : other)) });
  broadcast('crew_updated', { action: 'updated', crewId: id });
  return crew;
}

/**
 * An unknown id is no error: the list is saved with the same crews, and the event goes out all the
 * same.
 */
export function deleteCrew(id: string): void {
  const config = loadRuntime();
  console.log(`[Config] 删除 Crew: ${id}`);
  saveRuntime({ ...config, crews: listOf(config.crews).filter(crew => crew.id !== id) });
  broadcast('crew_updated', { action: 'deleted', crewId: id });
}

/** `crew-20270101-120000-3f9a1c`, in UTC. */
function newCrewId(): string {
  // The first 19 characters end with the seconds; without dashes and colons the T is left to split
  // day from time.
  const [date, time] = new Date().toISOString().slice(0, 19).replaceAll(/[-:]/g, '').split('T');
  return `crew-${date}-${time}-${randomBytes(3).toString('hex')}`;
}

/**
 * Anything but a string counts as blank too, so a number is refused as a name.
 */
const isBlank = (value: unknown) => typeof value !== 'string' || !value.trim();
const isEmpty = (value: unknown) => !Array.isArray(value) || value.length === 0;
const lacksManager = (crew: { process?: unknown; managerAgentId?: unknown }) =>
  crew.process === 'hierarchical' && !crew.managerAgentId;

const nameMissing = () => new Refusal(400, '项目组名称不能为空');
const membersMissing = () => new Refusal(400, '项目组必须至少选择一个成员');
const managerMissing = () => new Refusal(400, '自由执行模式必须选择一个 Manager Agent');
