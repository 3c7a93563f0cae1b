import { useThrottleFn } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type {
  IndexRun,
  Library,
  LibraryEdge,
  LibraryEntryPage,
  LibraryGraph,
} from '../../../server/shared/records/libraries.ts';
import { api } from '../api/index.ts';
import type { NodePlace } from '../api/libraries.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { newestOnly } from '../live/newest.ts';
import { sharedRead } from '../live/sharedRead.ts';
import { followIndexRuns } from './indexRuns.ts';

export const PAGE_SIZE = 100;
/** While a run goes on, what it has found comes so often. */
const RELOAD_EVERY_MS = 1500;
const EMPTY_GRAPH: LibraryGraph = { nodes: [], edges: [] };

/** The user's libraries, and what is in the one in hand. */
export const useLibraryStore = defineStore('library', () => {
  const libraries = shallowRef<Library[]>([]);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  const currentLibraryId = ref<string | null>(null);
  const currentLibrary = computed(() => libraries.value.find(({ id }) => id === currentLibraryId.value));
  /** An entry of the current library that another screen wants to be shown; the library screen takes and empties it. */
  const pendingEntryId = ref<string | null>(null);
  /** The page of entries in hand; null until it is read. */
  const entryPage = shallowRef<LibraryEntryPage | null>(null);
  const graph = shallowRef(EMPTY_GRAPH);
  /** Uploaded files of the current library that no run has come to yet. */
  const waitingFiles = shallowRef<string[]>([]);
  const indexing = followIndexRuns(() => currentLibraryId.value);
  const { runs } = indexing;
  const indexProgress = computed(() => runs.get(currentLibraryId.value ?? ''));
  /** Why the libraries or the entries in hand could not be read; null when they could. */
  const error = ref<string | null>(null);

  function selectLibrary(id: string | null): void {
    if (id === currentLibraryId.value) return;
    currentLibraryId.value = id;
    entryPage.value = null;
    graph.value = EMPTY_GRAPH;
    waitingFiles.value = [];
    if (id) indexing.expect(id);
  }

  const readLibraries = sharedRead(api.listLibraries, answer => {
    libraries.value = answer.libraries;
    isRead.value = true;
    indexing.join(answer.libraries);
    if (!currentLibrary.value) selectLibrary(answer.libraries[0]?.id ?? null);
  });

  /** A failed read keeps the old list. */
  async function fetchLibraries(): Promise<void> {
    await reading(readLibraries());
  }

  async function reading(work: Promise<unknown>): Promise<void> {
    try {
      await work;
      error.value = null;
    } catch (failure) {
      error.value = (failure as Error).message;
    }
  }

  /** What is read about a library counts only while it is in hand and nothing newer was asked for. */
  function latestOf<Answer>(take: (answer: Answer) => void) {
    const begin = newestOnly();
    return async (id: string, read: () => Promise<Answer>): Promise<void> => {
      const isNewest = begin();
      const isWanted = () => isNewest() && id === currentLibraryId.value;
      const answer = await read().catch(failure => {
        if (isWanted()) throw failure;
      });
      if (answer && isWanted()) take(answer);
    };
  }
  const takePage = latestOf<LibraryEntryPage>(page => {
    entryPage.value = page;
  });
  const takeGraph = latestOf<LibraryGraph>(answer => {
    graph.value = answer;
  });
  const takeWaiting = latestOf<{ files: string[] }>(({ files }) => {
    waitingFiles.value = files;
  });

  /** The page in hand, when no other is named. */
  async function fetchEntries(id: string, offset = entryPage.value?.offset ?? 0): Promise<void> {
    await reading(takePage(id, () => api.getLibraryEntries(id, { limit: PAGE_SIZE, offset })));
    const page = entryPage.value;
    // The last entries of the last page may have been deleted.
    if (id === currentLibraryId.value && page?.offset && page.entries.length === 0)
      await fetchEntries(id, Math.max(0, Math.ceil(page.total / PAGE_SIZE) - 1) * PAGE_SIZE);
  }

  async function fetchWaiting(id: string): Promise<void> {
    await takeWaiting(id, () => api.getWaitingFiles(id)).catch(failure =>
      console.warn('[LibraryStore] Failed to fetch what waits:', failure),
    );
  }

  async function fetchGraph(id: string): Promise<void> {
    await takeGraph(id, () => api.getLibraryGraph(id)).catch(failure =>
      console.warn('[LibraryStore] Failed to fetch graph:', failure),
    );
  }

  /** The drawing finds places for entries once, by what joins them; so that is read first. */
  async function fetchContent(): Promise<void> {
    const id = currentLibraryId.value;
    if (!id) return;
    void fetchWaiting(id);
    await fetchGraph(id);
    await fetchEntries(id);
  }

  // Failures of these are the caller's to tell.

  async function createLibrary(library: { name: string; description: string }): Promise<void> {
    const { id } = await api.createLibrary(library);
    await fetchLibraries();
    selectLibrary(id);
  }

  async function deleteLibrary(id: string): Promise<void> {
    await api.deleteLibrary(id);
    forget(id);
  }

  function forget(id: string): void {
    runs.delete(id);
    libraries.value = libraries.value.filter(library => library.id !== id);
    if (id === currentLibraryId.value) selectLibrary(libraries.value[0]?.id ?? null);
  }

  async function deleteEntry(id: string, entryId: string): Promise<void> {
    await api.deleteLibraryEntry(id, entryId);
    await fetchEntries(id);
  }

  async function saveGraphNodes(id: string, nodes: NodePlace[]): Promise<void> {
    await api.saveLibraryGraphNodes(id, nodes);
    await fetchGraph(id);
  }

  let lastJoined: Promise<unknown> = Promise.resolve();
  /**
   * Edges are saved as a whole: each change begins with those that are there when the one before is done. `change` answers
   * null when there is nothing to do; then this answers false.
   */
  async function changeGraphEdges(
    id: string,
    change: (edges: LibraryEdge[]) => LibraryEdge[] | null,
  ): Promise<boolean> {
    const own = lastJoined.then(async () => {
      const edges = change((await api.getLibraryGraph(id)).edges);
      if (edges) await api.saveLibraryGraphEdges(id, edges);
      return edges !== null;
    });
    lastJoined = own.catch(() => {});
    const isChanged = await own;
    await fetchGraph(id);
    return isChanged;
  }

  /** Answers when everything new or changed is indexed. */
  const autoIndex = (id: string): Promise<IndexRun> => indexing.during(id, () => api.autoIndexLibrary(id));

  const { connectSSE, cleanupSSE } = liveConnection(() => {
    /** Nothing needs to be read again before the screen has asked for it. */
    const isShown = (id: string) => id === currentLibraryId.value && entryPage.value !== null;
    const reloadEntries = ({ libraryId }: { libraryId: string }) => {
      if (isShown(libraryId)) void fetchEntries(libraryId);
    };
    const reload = ({ libraryId }: { libraryId: string }) => {
      if (isShown(libraryId)) void fetchContent();
    };
    const reloadSoon = useThrottleFn(reload, RELOAD_EVERY_MS, true);
    return sseBus.follow(
      {
        library_created: fetchLibraries,
        library_updated: event => {
          void fetchLibraries();
          reloadEntries({ libraryId: 'libraryId' in event ? event.libraryId : event.id });
        },
        library_deleted: ({ id }) => {
          forget(id);
          void fetchLibraries();
        },
        library_graph_updated: reload,
        library_file_uploaded: ({ libraryId }) => {
          if (isShown(libraryId)) void fetchWaiting(libraryId);
        },
        library_entry_deleted: reload,
        library_auto_index_started: ({ libraryId }) => indexing.begin(libraryId),
        library_auto_index_progress: ({ libraryId, percent, message, step }) => {
          const id = String(libraryId);
          indexing.goOn(id, { percent: Number(percent) || 0, message: String(message ?? ''), step });
          if (step?.type === 'finished') reloadSoon({ libraryId: id });
        },
        library_auto_index_completed: ({ libraryId }) => {
          indexing.end(libraryId);
          reload({ libraryId });
        },
        library_auto_index_failed: ({ libraryId }) => indexing.end(libraryId),
      },
      {
        // A backend that has ended tells of no end; a run that goes on shows again with its next step.
        onReconnect: indexing.forgetAll,
        onReconnected: () => entryPage.value && void fetchContent(),
      },
    );
  });

  return {
    libraries,
    isRead,
    currentLibraryId,
    currentLibrary,
    pendingEntryId,
    entryPage,
    graph,
    waitingFiles,
    error,
    indexProgress,
    isIndexingCurrent: computed(() => (indexProgress.value?.percent ?? 100) < 100),
    /** Also while another library is in hand. */
    isIndexing: computed(() => [...runs.values()].some(({ percent }) => percent < 100)),
    runs,
    selectLibrary,
    fetchLibraries,
    fetchEntries,
    fetchContent,
    fetchWaiting,
    createLibrary,
    updateLibrary: api.updateLibrary,
    deleteLibrary,
    deleteEntry,
    saveGraphNodes,
    changeGraphEdges,
    autoIndex,
    connectSSE,
    cleanupSSE,
  };
});
