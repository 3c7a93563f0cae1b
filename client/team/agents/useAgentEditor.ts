/*
 * Sets up the shared editor for agents: form.ts turns a record into a form and back, and the
 * settings store lists, creates, updates and deletes. Before a deletion the editor asks triggersOf
 * what would end with the agent, and names it in the question.
 */
import type { AgentRecord } from '../../../server/shared/records/runtime.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { isSpent } from '../../../server/shared/rules/triggers.ts';
import { api } from '../../shared/api/index.ts';
import { titleOfTrigger } from '../../shared/names/triggers.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useEditor } from '../useEditor.ts';
import { type AgentForm, agentChanges, findAgentProblem, toAgentFields, toAgentForm } from './form.ts';

/** Those that still wake the agent or may do so again, also for its duty at nodes of the business map. */
async function triggersOf(agentId: string): Promise<string[]> {
  const { hooks = [] } = await api.getHooks(bare(agentId));
  return hooks.filter(hook => !isSpent(hook)).map(({ description }) => titleOfTrigger(description));
}

export type AgentEditor = ReturnType<typeof useAgentEditor>;

export function useAgentEditor() {
  const settings = useSettingsStore();
  return useEditor<AgentRecord, AgentForm>({
    // After a failed fetch the list says nothing about who exists. With null the editor's watcher
    // does nothing, so an open agent isn't closed as deleted.
    items: () => (settings.failed.has('fetchCrewaiAgents') ? null : settings.crewaiAgents),
    toForm: toAgentForm,
    check: findAgentProblem,
    create: form => settings.createCrewaiAgent(toAgentFields(form)),
    // Only the changed fields are sent, so that others keep what was written elsewhere.
    update: (id, form, before) => settings.updateCrewaiAgent(id, agentChanges(form, before)),
    remove: settings.deleteCrewaiAgent,
    triggersOf,
    texts: { saved: 'agentSaved', confirmDelete: 'confirmDeleteAgent', deleted: 'agentDeleted' },
  });
}
