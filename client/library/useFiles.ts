import { onBeforeUnmount, reactive } from 'vue';
import { useI18n } from 'vue-i18n';
import type { IndexRun, UnreadFile } from '../../server/shared/records/libraries.ts';
import { fileKind } from '../../server/shared/rules/fileKind.ts';
import { api, type RequestError } from '../shared/api/index.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { useLibraryStore } from '../shared/stores/library.ts';
import { useToast } from '../shared/toast.ts';
import { fileNameOf } from './entries.ts';

/** The files that the user brings into the library in hand, until they are indexed. */
export function useFiles() {
  const { t } = useI18n();
  const { toast } = useToast();
  const library = useLibraryStore();
  const files = reactive({
    /** In percent; null while nothing is on its way. */
    uploaded: null as number | null,
    /** Uploaded since the last run. */
    pending: [] as string[],
    /** What the last run and the uploads since then have brought that can't be read, and why. */
    unread: [] as UnreadFile[],
    upload,
    index,
    forget,
  });

  async function upload(chosen: File[]): Promise<void> {
    const id = library.currentLibraryId;
    if (!id || chosen.length === 0 || files.uploaded !== null) return;
    if (library.isIndexingCurrent) {
      toast.info(t('library.upload.indexingWait'));
      return;
    }
    files.uploaded = 0;
    try {
      const { files: stored } = await api.uploadLibraryFiles(id, chosen, percent => {
        files.uploaded = percent;
      });
      await library.fetchEntries(id, 0);
      const { readable = [], others = [] } = Object.groupBy(
        stored.map(({ filename }) => filename),
        name => (fileKind(name) === 'unsupported' ? 'others' : 'readable'),
      );
      if (readable.length > 0) toast.success(t('library.toast.uploaded', { count: readable.length }));
      if (id !== library.currentLibraryId) return;
      files.pending.push(...readable);
      files.unread.push(...others.map(file => ({ file, error: t('library.unread.unsupported') })));
    } finally {
      files.uploaded = null;
    }
  }

  /** Answers at the end of the run, however it ends: the user has heard of it then. */
  async function index(): Promise<void> {
    const id = library.currentLibraryId;
    if (!id || library.isIndexingCurrent) return;
    try {
      finish(id, await library.autoIndex(id));
      // What is new stands on the first page.
      if (library.entryPage?.offset) await library.fetchEntries(id, 0);
    } catch (error) {
      const { status, data, message } = error as RequestError;
      // Whoever deletes a library knows that it has gone.
      if (status !== 404) toast.error(data?.error || message);
    }
  }

  function finish(id: string, { failed = [] }: IndexRun): void {
    if (id !== library.currentLibraryId) return;
    files.pending = [];
    files.unread = failed.map(({ file, error }) => ({ file: fileNameOf(file), error }));
  }

  function forget(): void {
    files.pending = [];
    files.unread = [];
  }

  // Agents and other windows start runs, too. A notice that stands there already isn't told twice.
  onBeforeUnmount(
    sseBus.follow({
      library_auto_index_completed: ({ libraryId, result }) => finish(libraryId, result),
      library_auto_index_failed: ({ libraryId, error }) => {
        if (libraryId === library.currentLibraryId) toast.error(error || t('library.store.autoIndexFailed'));
      },
    }),
  );

  return files;
}

export type LibraryFiles = ReturnType<typeof useFiles>;
