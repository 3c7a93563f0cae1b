import { defineStore } from 'pinia';
import { reactive, ref } from 'vue';
import type { Library } from '../../../server/shared/records/libraries.ts';
import { api, isRefusedWith, type RequestError } from '../api/index.ts';
import { textOfCode } from '../api/request.ts';
import { askToConfirm } from '../dialogs/index.ts';
import { translate as t } from '../i18n.ts';
import { saveFile } from '../platform/saveFile.ts';
import { useToast } from '../toast.ts';
import { useLibraryStore } from './library.ts';
import { whenShown } from './navigation.ts';

/** Libraries that leave the workbench or come into it, while the user may be on any screen. */
export const useLibraryPackages = defineStore('libraryPackages', () => {
  const { toast } = useToast();
  /** The ids of those that are leaving. */
  const exporting = reactive(new Set<string>());
  const isImporting = ref(false);
  /** How many come from the company. */
  const arriving = ref(0);

  async function exportLibrary(library: Pick<Library, 'id' | 'name'>): Promise<void> {
    if (exporting.has(library.id)) return;
    exporting.add(library.id);
    try {
      const { blob, filename } = await api.exportLibraryVnxlib(library);
      saveFile(filename, blob);
      toast.success(t('library.toast.exported', { filename }));
    } catch (error) {
      console.error('[LibraryView] Export .vnxlib failed:', error);
      const { status, data, message } = error as RequestError;
      const isExplained = !status || textOfCode(data?.code);
      toast.error(isExplained ? message : t('library.toast.exportFailed', { status }));
    } finally {
      exporting.delete(library.id);
    }
  }

  async function importLibrary(file: File): Promise<void> {
    if (isImporting.value) return;
    isImporting.value = true;
    try {
      const library = await takeIn(file);
      if (!library) return;
      await useLibraryStore().fetchLibraries();
      toast.success(t('library.toast.imported', { name: library.name ?? '' }));
    } catch (error) {
      console.error('[LibraryView] Import .vnxlib failed:', error);
      const { status, data, message } = error as RequestError;
      const isExplained = !status || data?.error;
      toast.error(isExplained ? message : t('library.toast.importFailed', { status }));
    } finally {
      isImporting.value = false;
    }
  }

  async function fetchTemplate(id: string, conflict?: 'overwrite'): Promise<void> {
    arriving.value++;
    try {
      await api.importLibraryTemplate(id, conflict);
    } finally {
      arriving.value--;
    }
  }

  return { exporting, isImporting, arriving, fetchTemplate, exportLibrary, importLibrary };
});

/** Answers nothing when the user keeps the library that is here. */
async function takeIn(file: File): Promise<{ name?: string } | null> {
  try {
    return await api.importLibraryVnxlib(file);
  } catch (error) {
    if (!isRefusedWith(error, 'LIB_EXISTS')) throw error;
    await whenShown('library');
    const title = t('library.confirm.overwriteLibrary', { name: error.data.existingName ?? '' });
    const isAgreed = await askToConfirm({ title, confirm: t('common.confirm'), danger: true });
    return isAgreed ? api.importLibraryVnxlib(file, 'overwrite') : null;
  }
}
