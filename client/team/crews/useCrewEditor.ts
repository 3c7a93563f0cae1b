import type { CrewRecord } from '../../../server/shared/records/runtime.ts';
import { useSettingsStore } from '../../shared/stores/settings.ts';
import { useEditor } from '../useEditor.ts';
import { type CrewForm, findCrewProblem, forgetFormerMembers, toCrewForm } from './form.ts';

export type CrewEditor = ReturnType<typeof useCrewEditor>;

export function useCrewEditor() {
  const settings = useSettingsStore();
  return useEditor<CrewRecord, CrewForm>({
    items: () => settings.crews,
    readBy: 'fetchCrews',
    toForm: toCrewForm,
    check: form => {
      forgetFormerMembers(form);
      return findCrewProblem(form);
    },
    create: settings.createCrew,
    update: settings.updateCrew,
    remove: settings.deleteCrew,
    texts: { saved: 'crewSaved', confirmDelete: 'confirmDeleteCrew', deleted: 'crewDeleted' },
  });
}
