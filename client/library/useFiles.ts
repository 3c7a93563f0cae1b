import { useEventListener } from '@vueuse/core';
import { onBeforeUnmount, reactive } from 'vue';
import { useI18n } from 'vue-i18n';
import type { IndexRun, UnreadFile } from '../../server/shared/records/libraries.ts';
import { fileKind } from '../../server/shared/rules/files/fileKind.ts';
import { MAX_UPLOAD_BYTES, MAX_UPLOAD_FILES } from '../../server/shared/rules/limits.ts';
import { isReadable } from '../shared/api/files.ts';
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
    /** Whether the user has uploaded something here that no run has come to yet. */
    isNew: false,
    /** What the last run and the uploads since then have brought that can't be read, and why. */
    unread: [] as (UnreadFile & { isLeftOut?: boolean })[],
    upload,
    index,
    remove,
    forget,
  });

  /** `id` names the library that was in hand when the user began to choose: others may have deleted it since. */
  async function upload(chosen: File[], id: string): Promise<void> {
    if (chosen.length === 0 || files.uploaded !== null) return;
    if (!library.libraries.some(known => known.id === id)) {
      toast.error(t('library.toast.nothingUploaded'));
      return;
    }
    if (library.isIndexingCurrent) {
      toast.info(t('library.upload.indexingWait'));
      return;
    }
    files.uploaded = 0;
    try {
      const names = await send(id, await leaveOut(chosen));
      const { readable = [], others = [] } = Object.groupBy(names, name =>
        fileKind(name) === 'unsupported' ? 'others' : 'readable',
      );
      if (readable.length > 0) toast.success(t('library.toast.uploaded', { count: readable.length }));
      if (id !== library.currentLibraryId) return;
      files.isNew = readable.length > 0;
      files.unread.push(...others.map(file => ({ file, error: t('library.unread.unsupported') })));
    } finally {
      files.uploaded = null;
      await library.fetchWaiting(id);
    }
  }

  /** Names what can't be uploaded, and answers with the rest. */
  async function leaveOut(chosen: File[]): Promise<File[]> {
    const reasons = chosen.map(async file => {
      if (file.size > MAX_UPLOAD_BYTES) return t('library.unread.overLimit');
      return (await isReadable(file)) ? '' : t('failure.unreadableFile', { name: file.name });
    });
    const errors = await Promise.all(reasons);
    const leftOut = chosen.map(({ name }, at) => ({ file: name, error: errors[at]!, isLeftOut: true }));
    files.unread.push(...leftOut.filter(({ error }) => error));
    return chosen.filter((_, at) => !errors[at]);
  }

  /** As many files at once as an upload takes; answers the names under which they are stored. */
  async function send(id: string, chosen: File[]): Promise<string[]> {
    const names: string[] = [];
    for (let at = 0; at < chosen.length; at += MAX_UPLOAD_FILES) {
      const portion = chosen.slice(at, at + MAX_UPLOAD_FILES);
      const { files: stored } = await api.uploadLibraryFiles(id, portion, percent => {
        files.uploaded = Math.floor((100 * at + percent * portion.length) / chosen.length);
      });
      names.push(...stored.map(({ filename }) => filename));
    }
    return names;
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
    files.isNew = false;
    files.unread = [
      ...files.unread.filter(({ isLeftOut }) => isLeftOut),
      ...failed.map(({ file, error }) => ({ file: fileNameOf(file), error })),
    ];
  }

  /** Takes uploaded files back before they are indexed. */
  async function remove(names: string[]): Promise<void> {
    const id = library.currentLibraryId;
    if (!id) return;
    await api.removeWaitingFiles(id, names);
    await library.fetchWaiting(id);
  }

  function forget(): void {
    files.isNew = false;
    files.unread = [];
  }

  // What is on its way goes with the page.
  useEventListener(window, 'beforeunload', event => {
    if (files.uploaded !== null) event.preventDefault();
  });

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
