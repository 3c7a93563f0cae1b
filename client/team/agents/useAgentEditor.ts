import type { AgentRecord } from '../../../server/shared/records/runtime.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useEditor } from '../useEditor.ts';
import { type AgentForm, agentChanges, findAgentProblem, toAgentFields, toAgentForm } from './form.ts';

export type AgentEditor = ReturnType<typeof useAgentEditor>;

export function useAgentEditor() {
  const settings = useSettingsStore();
  return useEditor<AgentRecord, AgentForm>({
    items: () => (settings.failed.has('fetchCrewaiAgents') ? null : settings.crewaiAgents),
    toForm: toAgentForm,
    check: findAgentProblem,
    create: form => settings.createCrewaiAgent(toAgentFields(form)),
    update: (id, form, before) => settings.updateCrewaiAgent(id, agentChanges(form, before)),
    remove: settings.deleteCrewaiAgent,
    texts: { saved: 'agentSaved', confirmDelete: 'confirmDeleteAgent', deleted: 'agentDeleted' },
  });
}
