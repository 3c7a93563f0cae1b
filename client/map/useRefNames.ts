import { computed } from 'vue';
import type { MapDataRef } from '../../server/shared/records/map.ts';
import { useDocsStore } from '../shared/stores/docs.ts';
import { useLibraryStore } from '../shared/stores/library.ts';

/** Titles of documents and names of libraries, by kind and id with a colon between. */
export type RefNames = Record<string, string>;

/** Empty when there is none, or none yet. */
export const listedName = (ref: MapDataRef, refNames: RefNames): string =>
  refNames[`${ref.kind}:${ref.ref_id}`] ?? '';

/** What the documents and libraries are called that businesses may use. */
export function useRefNames() {
  const docs = useDocsStore();
  const library = useLibraryStore();
  const refNames = computed<RefNames>(() =>
    Object.fromEntries([
      ...docs.docs.map(({ id, title }) => [`kb:${id}`, title]),
      ...library.libraries.map(({ id, name }) => [`library:${id}`, name]),
    ]),
  );
  /** Nothing is missing from a list that hasn't been read. */
  const refNameErrors = computed(() => ({
    kb: !docs.isRead || docs.error !== null,
    library: !library.isRead || library.error !== null,
  }));
  return { refNames, refNameErrors };
}
