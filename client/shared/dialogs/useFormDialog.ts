import { ref, useTemplateRef } from 'vue';
import { showFaults } from '../formFaults.ts';
import { useToast } from '../toast.ts';
import { guardChanges } from '../unsavedChanges.ts';

interface FormDialog {
  hasChanges: () => boolean;
  /** What keeps the form from being saved, in the user's words; empty when nothing does. */
  findFault: () => string;
  /** As `showFaults` says. */
  problem?: string;
  /** Saves the form and closes the dialog. */
  write: () => Promise<void>;
  /** What is said when `write` throws. */
  describe: (message: string) => string;
  close: () => void;
}

/**
 * A dialog whose element `form` is saved as a whole. Whoever leaves it with changes is first asked what to do with
 * them.
 */
export function useFormDialog({ hasChanges, findFault, problem, write, describe, close }: FormDialog) {
  const { toast } = useToast();
  const form = useTemplateRef<HTMLElement>('form');
  const isSaving = ref(false);

  /** False when nothing was saved; the user has heard why. */
  async function save(): Promise<boolean> {
    if (isSaving.value) return false;
    const fault = findFault();
    if (form.value) showFaults(form.value, fault && problem);
    if (fault) {
      toast.error(fault);
      return false;
    }
    isSaving.value = true;
    try {
      await write();
      return true;
    } catch (error) {
      toast.error(describe((error as Error).message));
      return false;
    } finally {
      isSaving.value = false;
    }
  }

  const mayClose = guardChanges({ hasChanges, save, discard: () => {} });
  async function dismiss(): Promise<void> {
    if (!isSaving.value && (await mayClose())) close();
  }

  /** When somebody else has done what the dialog is for: it closes unless the user is at work in it. */
  function letGo(): void {
    if (!isSaving.value && !hasChanges()) close();
  }

  return { isSaving, save, dismiss, letGo };
}
