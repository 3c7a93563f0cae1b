import { watch } from 'vue';
import type { AgentRecord } from '../../../server/shared/records/runtime.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useEditor } from '../useEditor.ts';
import { type AgentForm, findAgentProblem, section, toAgentFields, toAgentForm } from './form.ts';

export type AgentEditor = ReturnType<typeof useAgentEditor>;

export function useAgentEditor() {
  const settings = useSettingsStore();
  const editor = useEditor<AgentRecord, AgentForm>({
    items: () => (settings.failed.has('fetchCrewaiAgents') ? null : settings.crewaiAgents),
    toForm: toAgentForm,
    check: findAgentProblem,
    create: form => settings.createCrewaiAgent(toAgentFields(form)),
    update: (id, form) => settings.updateCrewaiAgent(id, toAgentFields(form)),
    remove: settings.deleteCrewaiAgent,
    texts: { saved: 'agentSaved', confirmDelete: 'confirmDeleteAgent', deleted: 'agentDeleted' },
  });

  // Agents write down what they learn, also while the user has them open.
  let loadedExperience = '';
  watch(
    () => editor.form,
    form => {
      loadedExperience = form.experience;
    },
  );
  watch(
    () => settings.crewaiAgents,
    agents => {
      const agent = agents.find(({ id }) => id === editor.id);
      if (!agent || editor.form.experience !== loadedExperience) return;
      loadedExperience = section(agent.experience);
      editor.form.experience = loadedExperience;
    },
  );
  return editor;
}
