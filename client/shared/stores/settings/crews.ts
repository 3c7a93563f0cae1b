/*
 * Holds the crew definitions in the same split of `members` and `live` handlers: created, updated
 * or deleted crews lead to a new read, while a deletion announced by an event is filtered out
 * locally.
 */
import { ref } from 'vue';
import type { CrewDefinition, CrewRecord } from '../../../../server/shared/records/runtime.ts';
import { api } from '../../api/index.ts';
import { sharedRead } from '../../live/sharedRead.ts';
import { change, type SettingsReads } from './reads.ts';

export function crewSettings({ canRead }: SettingsReads) {
  const crews = ref<CrewRecord[]>([]);
  const readCrews = sharedRead(api.getCrews, answer => {
    crews.value = answer.crews ?? [];
  });

  /** A failed read keeps the old list, because each crew's conversation lives as long as the crew is listed. */
  async function fetchCrews() {
    await canRead('fetchCrews', readCrews);
    return crews.value;
  }

  const createCrew = (crew: Partial<CrewDefinition>) => change(api.createCrew(crew), fetchCrews);
  const updateCrew = (id: string, fields: Partial<CrewDefinition>) =>
    change(api.updateCrew(id, fields), fetchCrews);
  const deleteCrew = (id: string) => change(api.deleteCrew(id), fetchCrews);

  const live = {
    crew_updated: async ({ action, crewId }: { action: string; crewId?: string }) => {
      // `void` drops the promise, so the handler ends without waiting for the read.
      if (action !== 'deleted') return void fetchCrews();
      // The wait comes before the filter, which takes the list's value only afterwards. With a
      // falsy answer nothing is removed.
      if (!(await readCrews.settled())) return;
      crews.value = crews.value.filter(({ id }) => id !== crewId);
    },
  };

  return { members: { crews, fetchCrews, createCrew, updateCrew, deleteCrew }, live };
}
