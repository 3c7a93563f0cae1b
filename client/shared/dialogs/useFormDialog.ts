import { useEventListener } from '@vueuse/core';
import { type MaybeRefOrGetter, ref, toValue, useTemplateRef } from 'vue';
import { showFaults } from '../editing/formFaults.ts';
import { guardChanges } from '../editing/unsavedChanges.ts';
import { useToast } from '../toast.ts';

interface FormDialog<Saved> {
  hasChanges: () => boolean;
  /** What keeps the form from being saved, in the user's words; empty when nothing does. */
  findFault: () => string;
  /** As `showFaults` says. */
  problem?: MaybeRefOrGetter<string | undefined>;
  /** Answers what the dialog ends with, or `false` when the user has thought better of it. */
  write: () => Promise<Saved | false>;
  /** What is said when `write` throws. */
  describe?: (message: string) => string;
  /** Hears what `write` has answered, if anything was saved. */
  close: (saved?: Saved) => void;
  /** The dialog shows `fault` itself; otherwise a toast tells it. */
  showsFault?: boolean;
}

/**
 * A dialog whose element `form` is saved as a whole. Whoever leaves it with changes is first asked what to do with
 * them.
 */
export function useFormDialog<Saved>(dialog: FormDialog<Saved>) {
  const { hasChanges, findFault, problem, write, describe = message => message, close } = dialog;
  const { toast } = useToast();
  const form = useTemplateRef<HTMLElement>('form');
  const isSaving = ref(false);
  /** Why nothing was saved the last time. */
  const fault = ref('');

  async function store(): Promise<{ answer: Saved } | null> {
    if (isSaving.value) return null;
    const found = findFault();
    fault.value = (form.value && showFaults(form.value, found && toValue(problem))) || found;
    if (fault.value) return null;
    isSaving.value = true;
    try {
      const answer = await write();
      return answer === false ? null : { answer };
    } catch (error) {
      fault.value = describe((error as Error).message);
      return null;
    } finally {
      isSaving.value = false;
    }
  }

  async function save(): Promise<void> {
    const saved = await store();
    if (saved) close(saved.answer);
    else if (fault.value && !dialog.showsFault) toast.error(fault.value);
  }

  // A job with all its steps takes more than one request.
  useEventListener(window, 'beforeunload', event => {
    if (isSaving.value) event.preventDefault();
  });

  let saved: { answer: Saved } | null = null;
  /** Whether the user goes on, after a question if there are changes. */
  const mayLeave = guardChanges({
    hasChanges,
    async save() {
      saved = await store();
      // The question covers the dialog.
      if (!saved && fault.value) toast.error(fault.value);
      return saved !== null;
    },
    discard: () => {},
  });

  async function dismiss(): Promise<boolean> {
    if (isSaving.value || !(await mayLeave())) return false;
    close(saved?.answer);
    return true;
  }

  /** When somebody else has done what the dialog is for: it closes unless the user is at work in it. */
  function letGo(): void {
    if (!isSaving.value && !hasChanges()) close();
  }

  return { form, fault, isSaving, save, dismiss, mayLeave, letGo };
}
