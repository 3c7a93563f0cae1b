/*
 * Looks up the names that people use for ids, gathered from several stores and from the business
 * tables, which are requested once for each call of `useNames`. The function it returns reads a
 * computed map, so what is rendered with it changes when a store does or when the tables arrive.
 */
import { computed, shallowRef } from 'vue';
import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import { api } from '../../shared/api/index.ts';
import { agentName } from '../../shared/names/agents.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useDocsStore } from '../../shared/stores/docs.ts';
import { useLibraryStore } from '../../shared/stores/library.ts';
import { useMailStore } from '../../shared/stores/mail.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';

/** Agents name by their ids what they wait for; answers how people call it, or the id where it has no name. */
export function useNames(): (id: string) => string {
  const board = useBoardStore();
  const docs = useDocsStore();
  const library = useLibraryStore();
  const mail = useMailStore();
  const plandecks = usePlandecksStore();
  const settings = useSettingsStore();
  const tables = shallowRef<BusinessTable[]>([]);
  api.getMapTables().then(
    answer => {
      tables.value = answer.tables;
    },
    // They are called by their ids then.
    () => {},
  );

  // Where two sources share an id, the later entry wins, so mail accounts come before all others.
  const names = computed(() => {
    const named = [...settings.crews, ...library.libraries, ...plandecks.plandecks, ...tables.value];
    return new Map([
      ...named.map(({ id, name }) => [id, name] as const),
      ...[...board.jobs, ...docs.docs].map(({ id, title }) => [id, title] as const),
      ...mail.accounts.map(({ id, email }) => [id, email] as const),
    ]);
  });
  // With `||` an empty name or title also falls through to `agentName`.
  return id => names.value.get(id) || agentName(board.agents, id);
}
