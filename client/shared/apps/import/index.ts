import type { ImportResult, PreparedImport } from '../../../../server/shared/records/appPackages.ts';
import { openDialog } from '../../dialogs/index.ts';

/** Leads the user from an unpacked package to the app that it becomes here, if they want it. */
export async function takeInApp(prepared: PreparedImport): Promise<ImportResult | null> {
  const { default: AppImportWizard } = await import('./AppImportWizard.vue');
  return (await openDialog(AppImportWizard, { prepared })) ?? null;
}
