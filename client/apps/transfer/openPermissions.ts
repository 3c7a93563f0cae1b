import { openDialog } from '../../shared/dialogs/index.ts';

/** Shows what an app may do, for its user to change. */
export async function openPermissions(appId: string): Promise<void> {
  const { default: settings } = await import('./PermissionSettings.vue');
  void openDialog(settings, { appId });
}
