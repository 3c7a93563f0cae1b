import type { PreparedImport } from '../../../../server/shared/records/appPackages.ts';
import { openDialog } from '../../dialogs/index.ts';

/** Leads the user from an unpacked package to the app that it becomes here; answers whether it has become one. */
export async function takeInApp(prepared: PreparedImport): Promise<boolean> {
  const { default: AppImportWizard } = await import('./AppImportWizard.vue');
  return (await openDialog(AppImportWizard, { prepared })) ?? false;
}
