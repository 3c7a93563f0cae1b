/*
 * Offers the actions on folders and keeps the set of open paths, one set for each call of
 * useFolders. Changes run through act, which reports success or failure in a toast and passes no
 * error on, so callers can't tell from the promise how it went. The set is changed only after the
 * store has succeeded, so a failed action leaves the tree as it was.
 */
import { reactive } from 'vue';
import { useI18n } from 'vue-i18n';
import type { DocEntry } from '../../../server/shared/records/docs.ts';
import type { RequestError } from '../../shared/api/index.ts';
import { askToConfirm } from '../../shared/dialogs/index.ts';
import { useDocsStore } from '../../shared/stores/docs.ts';
import { useToast } from '../../shared/toast.ts';
import { parentOf } from './rows.ts';

/** What the user does with folders, and which of them are open. */
export function useFolders() {
  const { t } = useI18n();
  const { toast } = useToast();
  const docs = useDocsStore();
  const expanded = reactive(new Set<string>());

  /** Tells how it went. */
  async function act(work: () => Promise<unknown>, success: string, failure: string): Promise<void> {
    try {
      await work();
      toast.success(t(success));
    } catch (error) {
      toast.error(t(failure, { message: (error as Error).message }));
    }
  }

  function toggle(path: string): void {
    // Set.delete answers whether the path was there, so an open folder is already closed by the
    // check.
    if (!expanded.delete(path)) expanded.add(path);
  }

  /** Opens a folder and all around it. */
  function unfold(path: string): void {
    // For "a/b" this adds "a/b" and then "a"; the parent of that is '', which ends the loop.
    for (let folder = path; folder; folder = parentOf(folder)) expanded.add(folder);
  }

  const create = (path: string) =>
    act(
      async () => {
        await docs.createFolder(path);
        // Opens what is around the new folder, so that its row shows; the folder itself stays
        // closed.
        unfold(parentOf(path));
      },
      'docs.toast.folderCreated',
      'docs.toast.folderFailed',
    );

  const rename = (from: string, to: string) =>
    act(
      async () => {
        await docs.renameFolder(from, to);
        // Open folders are known by path, so the old one has to go. The renamed folder ends up
        // open even if it was closed.
        expanded.delete(from);
        expanded.add(to);
      },
      'docs.toast.folderRenamed',
      'docs.toast.folderFailed',
    );

  async function remove(path: string, name: string): Promise<void> {
    if (!(await askToConfirm({ title: t('docs.confirm.deleteFolder', { name }), danger: true }))) return;
    await act(
      async () => {
        // The error thrown here is caught by act, which puts its message into the toast.
        await docs.deleteFolder(path).catch((error: RequestError) => {
          // The backend says it in one language only.
          throw error.status === 400 ? new Error(t('docs.toast.folderNotEmpty')) : error;
        });
        expanded.delete(path);
      },
      'docs.toast.folderDeleted',
      'docs.toast.folderFailed',
    );
  }

  async function moveDoc({ id, folder }: DocEntry, target: string): Promise<void> {
    // Dropping a document where it already is makes no request and shows no toast.
    if (folder === target) return;
    await act(
      async () => {
        await docs.moveDoc(id, target);
        unfold(target);
      },
      'docs.toast.docMoved',
      'docs.toast.moveFailed',
    );
  }

  return { expanded, toggle, unfold, create, rename, remove, moveDoc };
}
