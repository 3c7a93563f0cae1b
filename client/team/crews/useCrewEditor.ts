/*
 * Sets up the shared editor for crews and keeps the crew in hand in step with the agent list.
 * Members and what was chosen for them are cleared together, both before a check and when an agent
 * is deleted.
 */
import { watch } from 'vue';
import type { CrewRecord } from '../../../server/shared/records/runtime.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useEditor } from '../useEditor.ts';
import { type CrewForm, findCrewProblem, forgetFormerMembers, toCrewForm } from './form.ts';

export type CrewEditor = ReturnType<typeof useCrewEditor>;

export function useCrewEditor() {
  const settings = useSettingsStore();
  const editor = useEditor<CrewRecord, CrewForm>({
    items: () => settings.crews,
    toForm: toCrewForm,
    // The order matters: a manager who is no longer a member is cleared first, so that a
    // hierarchical crew is then told needManager.
    check: form => {
      forgetFormerMembers(form);
      return findCrewProblem(form);
    },
    create: settings.createCrew,
    update: (id, form, before) => settings.updateCrew(id, changesOf(form, before)),
    remove: settings.deleteCrew,
    texts: { saved: 'crewSaved', confirmDelete: 'confirmDeleteCrew', deleted: 'crewDeleted' },
  });

  // Whoever is deleted leaves the crew in hand, too: the form has nothing more to take them out with.
  watch(
    () => settings.crewaiAgents,
    (agents, before) => {
      if (settings.failed.has('fetchCrewaiAgents')) return;
      const { form } = editor;
      // Gone means listed before and not now. If the agents go from a, b to a, members b and x
      // become x: x was in neither list.
      const isGone = (id: string) =>
        before.some(agent => agent.id === id) && !agents.some(agent => agent.id === id);
      if (!form.agentIds.some(isGone)) return;
      form.agentIds = form.agentIds.filter(id => !isGone(id));
      forgetFormerMembers(form);
    },
  );
  return editor;
}
