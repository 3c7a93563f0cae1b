import { useDocsStore } from '../shared/stores/docs.ts';
import { type TabId, useNavigation } from '../shared/stores/navigation.ts';

/** Shows the place that a menu leads to, unless the user stays with unsaved edits. */
export async function openFromMenu(tab: TabId, docId?: string): Promise<void> {
  if ((await useNavigation().openTab(tab)) && docId) useDocsStore().pendingDocId = docId;
}
