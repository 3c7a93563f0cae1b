import { ref } from 'vue';
import { useLeaveGuard } from '../../shared/stores/navigation.ts';
import { useToast } from '../../shared/toast.ts';
import { guardChanges } from '../../shared/unsavedChanges.ts';

interface SavedForm {
  hasChanges: () => boolean;
  /** Answers the id of what is saved, or nothing after it has put into `fault` what is wrong. */
  write: () => Promise<string | undefined>;
  /** What is said when `write` throws. */
  describe?: (message: string) => string;
  onSaved: (id: string) => void;
  onClose: () => void;
}

/** A form that is saved as a whole and ends with that. Closing it with changes asks first what to do with them. */
export function useSavedForm({ hasChanges, write, describe, onSaved, onClose }: SavedForm) {
  const { toast } = useToast();
  const fault = ref('');
  const isSaving = ref(false);

  async function store(): Promise<string | undefined> {
    if (isSaving.value) return;
    isSaving.value = true;
    fault.value = '';
    try {
      return await write();
    } catch (error) {
      const { message } = error as Error;
      fault.value = describe?.(message) ?? message;
    } finally {
      isSaving.value = false;
    }
  }

  async function save(): Promise<void> {
    const id = await store();
    if (id) onSaved(id);
  }

  let savedId: string | undefined;
  const mayLeave = guardChanges({
    hasChanges,
    async save() {
      savedId = await store();
      // The question covers the form.
      if (!savedId && fault.value) toast.error(fault.value);
      return Boolean(savedId);
    },
    discard: () => {},
  });

  async function close(): Promise<boolean> {
    if (!(await mayLeave())) return false;
    if (savedId) onSaved(savedId);
    else onClose();
    return true;
  }
  useLeaveGuard(close);

  return { fault, isSaving, save, close, mayLeave };
}
