import { computed } from 'vue';
import type { NodeContract } from '../../../../server/shared/records/map.ts';
import { api } from '../../../shared/api/index.ts';
import { loaded } from '../../loaded.ts';
import { useMapStore } from '../../store/map.ts';
import { foreignIds } from './entries.ts';

/** The tables of the business in hand, and those of others that a contract names: its node may have moved. */
export function useContractTables(contract: () => NodeContract | undefined) {
  const map = useMapStore();
  const own = computed(() => map.businessTables.content ?? []);
  const foreign = computed(() => foreignIds(contract(), own.value).join() || null);
  const others = loaded(
    () => foreign.value,
    async ids => (await api.getMapTables()).tables.filter(({ id }) => ids.split(',').includes(id)),
  );
  return {
    own,
    tables: computed(() => [...own.value, ...(others.content.value ?? [])]),
    /** No table is missing from a list that hasn't been read. */
    areRead: computed(() => map.businessTables.content && (!foreign.value || others.content.value)),
    tablesFailure: computed(() => map.businessTables.failure || others.failure.value),
    readTables: () => Promise.all([map.businessTables.load(), others.load()]),
  };
}
