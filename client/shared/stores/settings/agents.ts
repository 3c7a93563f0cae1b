/*
 * Holds the agent definitions for the settings: a shared read fills the list, changes run it again
 * through `change`, and live events either repeat it or drop one entry. The result is split in
 * two: `members` has the list and its functions, `live` the handlers by event name.
 */
import { ref } from 'vue';
import type { AgentPersona, AgentRecord } from '../../../../server/shared/records/runtime.ts';
import { bare } from '../../../../server/shared/rules/agentId.ts';
import { api } from '../../api/index.ts';
import { sharedRead } from '../../live/sharedRead.ts';
import { change, type SettingsReads } from './reads.ts';

export function agentSettings({ canRead }: SettingsReads) {
  const crewaiAgents = ref<AgentRecord[]>([]);
  const readAgents = sharedRead(api.getCrewaiAgents, answer => {
    crewaiAgents.value = answer.agents ?? [];
  });

  async function fetchCrewaiAgents() {
    // A failed read empties the list, so callers get an array either way.
    if (!(await canRead('fetchCrewaiAgents', readAgents))) crewaiAgents.value = [];
    return crewaiAgents.value;
  }

  const createCrewaiAgent = (agent: Partial<AgentPersona>) =>
    change(api.createCrewaiAgent(agent), fetchCrewaiAgents);
  const updateCrewaiAgent = (id: string, fields: Partial<AgentPersona>) =>
    change(api.updateCrewaiAgent(id, fields), fetchCrewaiAgents);
  const deleteCrewaiAgent = (id: string) => change(api.deleteCrewaiAgent(id), fetchCrewaiAgents);

  const live = {
    agent_created: fetchCrewaiAgents,
    agent_updated: fetchCrewaiAgents,
    agent_deleted: async (deleted: { id: string; pureId: string }) => {
      // A falsy answer ends the handler with the list untouched; otherwise the filter runs on the
      // list as it stands after the wait.
      if (!(await readAgents.settled())) return;
      crewaiAgents.value = crewaiAgents.value.filter(
        ({ id }) => id !== deleted.id && bare(id) !== deleted.pureId,
      );
    },
  };

  return {
    members: { crewaiAgents, fetchCrewaiAgents, createCrewaiAgent, updateCrewaiAgent, deleteCrewaiAgent },
    live,
  };
}
