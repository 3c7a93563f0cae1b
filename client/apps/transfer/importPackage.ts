import { ref } from 'vue';
import type { PreparedImport } from '../../../server/shared/records/appPackages.ts';
import { api } from '../../shared/api/index.ts';
import { takeInApp } from '../../shared/apps/import/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { whenShown } from '../../shared/stores/navigation.ts';
import { useToast } from '../../shared/toast.ts';

/** How much of a package has left for the backend, in percent; null while none is on its way. */
export const sentPercent = ref<number | null>(null);

/** Leads the user from a file to the app that it becomes here; answers whether it has become one. */
export async function importPackage(file: File): Promise<boolean> {
  if (sentPercent.value !== null) return false;
  const prepared = await readPackage(file);
  if (!prepared) return false;
  await whenShown('apps');
  return takeInApp(prepared);
}

async function readPackage(file: File): Promise<PreparedImport | null> {
  sentPercent.value = 0;
  try {
    return await api.importApp(file, percent => {
      sentPercent.value = percent;
    });
  } catch (error) {
    useToast().toast.error(t('apps.toast.parseFailed', { msg: (error as Error).message }));
    return null;
  } finally {
    sentPercent.value = null;
  }
}
