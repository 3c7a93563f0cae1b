import { useEventListener } from '@vueuse/core';
import { computed, shallowRef } from 'vue';
import { askAboutUnsaved } from '../dialogs/index.ts';

interface Edit<Saved = unknown> {
  hasChanges: () => boolean;
  /** Answers `false`, or throws, when the changes couldn't be saved: then the user stays. */
  save: () => Promise<Saved>;
  /** Missing where the user leaves without saving only after ending the edit. */
  discard?: () => void;
  /** What was typed is there again when the page is opened the next time. */
  outlivesPage?: boolean;
}

/**
 * Keeps what the user has typed until they have decided about it: whatever ends the edit first asks the returned
 * function whether it may. `useLeaveGuard` lets other tabs ask it, too. Before the page itself goes, the browser asks, or
 * the desktop shell.
 */
export function guardChanges({
  hasChanges,
  save,
  discard,
  outlivesPage = false,
}: Edit): () => Promise<boolean> {
  let question: Promise<boolean> | null = null;
  useEventListener(window, 'beforeunload', event => {
    if (!outlivesPage && hasChanges()) event.preventDefault();
  });

  async function ask(): Promise<boolean> {
    const answer = await askAboutUnsaved({ save, showDiscard: Boolean(discard) });
    if (answer === 'discarded') discard?.();
    return answer !== 'cancelled';
  }

  return async () => {
    if (!hasChanges()) return true;
    question ??= ask().finally(() => {
      question = null;
    });
    return question;
  };
}

interface SavedEdit<Saved> extends Edit<Saved> {
  /** Answers whether it can be saved as it is; otherwise it tells the user why not. */
  check?: () => boolean;
}

/** Guards changes of which one save runs at a time: whoever asks for another meanwhile gets the answer of that one. */
export function guardSaving<Saved>({ check = () => true, save, ...edit }: SavedEdit<Saved>) {
  const saving = shallowRef<Promise<Saved> | null>(null);
  async function saveOnce(): Promise<Saved | false> {
    if (saving.value) return saving.value;
    if (!check()) return false;
    saving.value = save().finally(() => {
      saving.value = null;
    });
    return saving.value;
  }

  const mayDropChanges = guardChanges({ ...edit, save: saveOnce });
  /** Whoever leaves while it is saved is asked only if that fails. */
  async function mayLeave(): Promise<boolean> {
    await saving.value?.catch(() => {});
    return mayDropChanges();
  }
  return { isSaving: computed(() => saving.value !== null), save: saveOnce, mayLeave };
}
