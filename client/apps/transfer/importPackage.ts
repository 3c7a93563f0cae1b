import { ref } from 'vue';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

/** How much of a package has been sent, in percent; null while none is. */
export const uploaded = ref<number | null>(null);

/** Has the user choose a package, and then what becomes of it. */
export function choosePackage(): void {
  const input = Object.assign(document.createElement('input'), {
    type: 'file',
    accept: '.vnxapp,application/zip',
  });
  input.onchange = () => {
    const [file] = input.files ?? [];
    if (file) void importPackage(file);
  };
  input.click();
}

async function importPackage(file: File): Promise<void> {
  uploaded.value = 0;
  try {
    const prepared = await api.importApp(file, percent => {
      uploaded.value = percent;
    });
    const { default: wizard } = await import('./AppImportWizard.vue');
    uploaded.value = null;
    await openDialog(wizard, { prepared });
  } catch (error) {
    useToast().toast.error(t('apps.toast.parseFailed', { msg: (error as Error).message }));
  } finally {
    uploaded.value = null;
  }
}
