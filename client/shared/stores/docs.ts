import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { DocEntry, DocFolder, DocTree } from '../../../server/shared/records/docs.ts';
import { docTitle, plainTitle } from '../../../server/shared/rules/text/docTitle.ts';
import type { DocChange } from '../api/docs.ts';
import { api } from '../api/index.ts';
import type { RequestOptions } from '../api/request.ts';
import { translate as t } from '../i18n.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';

/** The user's documents and their folders, without their texts. */
export const useDocsStore = defineStore('docs', () => {
  const tree = shallowRef<DocTree>({ folders: [], docs: [] });
  const loading = ref(false);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  /** Why the tree could not be read; null when it could. */
  const error = ref<string | null>(null);
  /** A document that another screen wants to be shown; the documents screen takes it and empties it. */
  const pendingDocId = ref<string | null>(null);
  const docs = computed(() => flatDocs(tree.value));

  const read = sharedRead(api.getDocsTree, answer => {
    tree.value = mapDocs(answer, doc => ({ ...doc, title: plainTitle(doc.title) }));
    isRead.value = true;
    error.value = null;
  });

  /** A failed read keeps the old tree. */
  async function fetchDocs(): Promise<void> {
    loading.value = true;
    await read().catch(failure => {
      error.value = (failure as Error).message;
    });
    loading.value = false;
  }

  // Failures of these are the caller's to tell.

  const changing =
    <Args extends unknown[], Answer>(change: (...args: Args) => Promise<Answer>) =>
    async (...args: Args): Promise<Answer> => {
      const answer = await change(...args);
      await fetchDocs();
      return answer;
    };
  const createDoc = changing(api.createDoc);
  const moveDoc = changing((id: string, folder: string) => api.updateDoc(id, { folder }));
  const deleteDoc = changing(api.deleteDoc);
  const createFolder = changing(api.createDocFolder);
  const renameFolder = changing(api.renameDocFolder);
  const deleteFolder = changing(api.deleteDocFolder);

  /** How many events will tell of texts that were saved here; the tree has heard of them already. */
  const ownSaves = new Map<string, number>();

  async function saveText(id: string, change: DocChange, options?: RequestOptions): Promise<void> {
    ownSaves.set(id, (ownSaves.get(id) ?? 0) + 1);
    try {
      await api.updateDoc(id, change, options);
    } catch (failure) {
      isOwnSave(id);
      throw failure;
    }
    const title = plainTitle(docTitle(change.content ?? '', id)) || t('docs.list.untitled');
    tree.value = mapDocs(tree.value, doc => (doc.id === id ? { ...doc, title } : doc));
    readAgain();
  }

  /** A tree that is on its way may be older than what has just happened. */
  function readAgain(): void {
    if (loading.value) void fetchDocs();
  }

  function isOwnSave(id: string): boolean {
    const count = ownSaves.get(id) ?? 0;
    if (count > 1) ownSaves.set(id, count - 1);
    else ownSaves.delete(id);
    return count > 0;
  }

  const { connectSSE, cleanupSSE } = liveConnection(() =>
    sseBus.follow(
      {
        doc_created: fetchDocs,
        docs_tree_changed: fetchDocs,
        doc_updated: ({ id }) => {
          if (!isOwnSave(id)) void fetchDocs();
        },
        doc_deleted: ({ id }) => {
          tree.value = mapDocs(tree.value, doc => (doc.id === id ? null : doc));
          readAgain();
        },
      },
      { onReconnect: () => ownSaves.clear() },
    ),
  );

  return {
    tree,
    docs,
    loading,
    isRead,
    error,
    pendingDocId,
    fetchDocs,
    createDoc,
    saveText,
    moveDoc,
    deleteDoc,
    createFolder,
    renameFolder,
    deleteFolder,
    connectSSE,
    cleanupSSE,
  };
});

/** All documents in the order in which the open tree shows them. */
const flatDocs = ({ docs, folders }: DocTree): DocEntry[] => [...docs, ...folders.flatMap(flatDocs)];

function mapDocs<Level extends DocTree>(level: Level, change: (doc: DocEntry) => DocEntry | null): Level {
  return {
    ...level,
    docs: level.docs.map(change).filter(doc => doc !== null),
    folders: level.folders.map((folder: DocFolder) => mapDocs(folder, change)),
  };
}
