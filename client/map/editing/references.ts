/*
 * Ties documents and libraries to a business, unties them and opens them on their own screens.
 * Both kinds are first brought into the same shape, so that one picker can show either. Opening
 * goes through the stores: the screen is changed first, then the store is told what to show there.
 */
import type { MapDataRef } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useDocsStore } from '../../shared/stores/docs.ts';
import { useLibraryStore } from '../../shared/stores/library.ts';
import { useNavigation } from '../../shared/stores/navigation.ts';
import { pick } from '../dialogs/pick.ts';

/**
 * Throughout, 'kb' stands for a document and any other kind is treated as a library.
 */
type Kind = MapDataRef['kind'];

/** Lets the user choose a document or a library that the nodes of a business may use. */
export async function addReference(businessId: string, kind: Kind): Promise<void> {
  const title = t(kind === 'kb' ? 'table.addKbRef' : 'table.addLibraryRef');
  // Only the list of the chosen kind is loaded, and it is complete before the picker opens.
  const picked = await pick(title, kind === 'kb' ? await listDocs() : await listLibraries());
  if (picked) await api.addMapDataRef({ businessId, kind, refId: picked.id });
}

async function listDocs() {
  const store = useDocsStore();
  await store.fetchDocs();
  // The store keeps a failure in `error`; without this throw, a failed load could look like having
  // no documents.
  if (store.error) throw new Error(store.error);
  return store.docs.map(({ id, title, folder }) => ({
    id,
    name: title,
    description: folder || t('map.picker.doc'),
    color: '#8A6D3B',
  }));
}

async function listLibraries() {
  const { libraries } = await api.listLibraries();
  return libraries.map(({ id, name }) => ({
    id,
    name,
    description: t('map.picker.library'),
    color: '#3B82A6',
  }));
}

export const removeReference = ({ id }: MapDataRef) => api.deleteMapDataRef(id);

/** Shows a document, or a library and one of its entries, on its own screen. */
export async function openReference(kind: Kind, refId: string, entryId: string | null = null): Promise<void> {
  const { openTab } = useNavigation();
  // When the tab doesn't open, nothing is left pending in the stores.
  if (!(await openTab(kind === 'kb' ? 'docs' : 'library'))) return;
  if (kind === 'kb') {
    useDocsStore().pendingDocId = refId;
  } else {
    const library = useLibraryStore();
    library.selectLibrary(refId);
    library.pendingEntryId = entryId;
  }
}
