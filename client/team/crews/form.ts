import type { CrewDefinition, CrewTask } from '../../../server/shared/records/runtime.ts';

/** A crew while it is edited. A save sends all of it, also what has no control. */
export type CrewForm = Omit<CrewDefinition, 'id'>;

/** The form for a crew, or for a new one. */
export function toCrewForm(crew: Partial<CrewDefinition> = {}): CrewForm {
  return {
    name: crew.name ?? '',
    description: crew.description ?? '',
    agentIds: [...(crew.agentIds ?? [])],
    tasks: (crew.tasks ?? []).map(task => ({ ...task })),
    process: crew.process || 'sequential',
    managerAgentId: crew.managerAgentId ?? null,
    memory: crew.memory !== false,
    maxIterations: crew.maxIterations || 25,
    planning: crew.planning ?? false,
    cache: crew.cache !== false,
    memberSpeakModes: { ...crew.memberSpeakModes },
  };
}

/** Takes back what was chosen for agents that are no longer members. */
export function forgetFormerMembers(form: CrewForm): void {
  const isMember = (id: string) => form.agentIds.includes(id);
  if (form.managerAgentId && !isMember(form.managerAgentId)) form.managerAgentId = null;
  form.memberSpeakModes = Object.fromEntries(
    Object.entries(form.memberSpeakModes).filter(([id]) => isMember(id)),
  );
}

/** The first rule that the crew breaks, as the key of the text that tells it. */
export function findCrewProblem(form: CrewForm): string | undefined {
  if (!form.name.trim()) return 'fillCrewName';
  if (!form.description.trim()) return 'fillDescription';
  if (form.agentIds.length === 0) return 'selectMember';
  if (form.process === 'hierarchical' && !form.managerAgentId) return 'needManager';
  if (form.process === 'sequential' && form.tasks.length === 0) return 'needTask';
}

export function newTask({ length }: CrewTask[]): CrewTask {
  const id = `task-${String(length + 1).padStart(2, '0')}`;
  return { id, agentId: '', description: '', order: length, expectedOutput: '' };
}
