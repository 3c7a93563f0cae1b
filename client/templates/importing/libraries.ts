/*
 * Fetches a library, and asks before it takes the place of one that is here. The first request
 * doesn't allow overwriting; when it is refused with `LIB_EXISTS` and the user agrees, a second
 * one does.
 */
import { isRefusedWith } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useLibraryPackages } from '../../shared/stores/libraryPackages.ts';
import type { Template } from '../template.ts';
import { ask } from './questions.ts';

/** Answers whether it was imported: the user may want to keep their own library. */
export async function importLibrary({ id, name }: Template): Promise<boolean> {
  const { fetchTemplate } = useLibraryPackages();
  try {
    await fetchTemplate(id);
  } catch (error) {
    // Only this refusal is a matter for the user; other errors go on to the caller.
    if (!isRefusedWith(error, 'LIB_EXISTS')) throw error;
    const title = t('templates.confirmReplaceLibrary.title', { name: error.data.existingName || name });
    const text = t('templates.confirmReplaceLibrary.text');
    if (!(await ask({ title, text, confirm: t('templates.overwrite'), danger: true }))) return false;
    await fetchTemplate(id, 'overwrite');
  }
  return true;
}
