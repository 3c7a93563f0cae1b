import { computed } from 'vue';
import { useDocsStore } from '../shared/stores/docs.ts';
import { useLibraryStore } from '../shared/stores/library.ts';

/** What the documents and libraries are called that businesses may use, by kind and id with a colon between. */
export function useRefNames() {
  const docs = useDocsStore();
  const library = useLibraryStore();
  const refNames = computed<Record<string, string>>(() =>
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
