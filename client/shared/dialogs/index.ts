import ConfirmModal from './ConfirmModal.vue';
import { type DialogProps, openDialog } from './openDialogs.ts';
import UnsavedChangesModal from './UnsavedChangesModal.vue';

export { default as Dialog } from './Dialog.vue';
export { useFocusTrap } from './focusTrap.ts';
export { openDialog };

/** Asks a question that is answered with yes or no; dismissing it means no. */
export async function askToConfirm(question: DialogProps<typeof ConfirmModal>): Promise<boolean> {
  return (await openDialog(ConfirmModal, question)) ?? false;
}

/** Asks what to do with unsaved changes, and saves them if the user wants that. */
export async function askAboutUnsaved(question: DialogProps<typeof UnsavedChangesModal>) {
  return (await openDialog(UnsavedChangesModal, question)) ?? 'cancelled';
}
