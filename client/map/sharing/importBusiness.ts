import { ref } from 'vue';
import type { PreparedImport } from '../../../server/shared/records/mapPackages.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { whenShown } from '../../shared/stores/navigation.ts';
import { useToast } from '../../shared/toast.ts';
import { useMapStore } from '../store/map.ts';
import { useMapPanelStore } from '../store/panel.ts';
import ImportWizard from './ImportWizard.vue';

/** While a package is on its way to the backend. */
export const isReadingPackage = ref(false);

/** Leads the user from a package to the business that it becomes here. */
export async function importBusiness(file: File): Promise<void> {
  const prepared = await readPackage(file);
  if (!prepared) return;
  await whenShown('map');
  const businessId = await openDialog(ImportWizard, { prepared });
  if (!businessId) return;
  const map = useMapStore();
  await map.tree.load();
  if (map.has(businessId)) useMapPanelStore().openBusiness(businessId);
}

async function readPackage(file: File): Promise<PreparedImport | null> {
  isReadingPackage.value = true;
  try {
    return await api.importMap(file);
  } catch (error) {
    useToast().toast.error(t('mapSharing.import.selectFailed', { message: (error as Error).message }));
    return null;
  } finally {
    isReadingPackage.value = false;
  }
}
