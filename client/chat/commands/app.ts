/*
 * Runs a mini app that the user picks from a list. The server's list only supplies the titles and
 * descriptions for the picker; the full record is fetched by id afterwards and handed to the form.
 * A failed fetch ends in a toast here, whereas a failed start is passed on to the form's dialog.
 */
import type { AppRecord } from '../../../server/shared/records/apps.ts';
import { api } from '../../shared/api/index.ts';
import AppRunModal from '../../shared/apps/AppRunModal.vue';
import { openDialog } from '../../shared/dialogs/index.ts';
import PickerModal from '../../shared/dialogs/PickerModal.vue';
import { translate as t } from '../../shared/i18n.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useToast } from '../../shared/toast.ts';
import type { Command } from './command.ts';

/** Runs a mini app from its form. */
export const app: Command = {
  key: 'app',
  texts: 'app',
  isThere: () => useSettingsStore().isFeatureEnabled('lightApp'),
  // Only the bare word counts, so "/app notes" is left to be an ordinary message.
  isMeant: input => input === '/app',
  offersChoice: true,
  run: async () => {
    const { toast } = useToast();
    try {
      const { apps = [] } = await api.getApps();
      if (apps.length === 0) return toast.info(t('chat.slash.noRunnableApps'));
      const items = apps.map(({ id, title, description, app }) => ({
        id,
        name: title,
        description: app.tagline || description,
      }));
      const picked = await openDialog(PickerModal, { title: t('chat.picker.selectApp'), items });
      // Closing the picker without a choice ends the command silently.
      if (picked) await runFromForm((await api.getApp(picked.id)).app);
    } catch (error) {
      toast.error(t('chat.slash.loadFailed', { msg: (error as Error).message }));
    }
  },
};

async function runFromForm(app: AppRecord): Promise<void> {
  const name = app.title;
  const isStarted = await openDialog(AppRunModal, {
    app,
    title: t('chat.slash.appRunTitle', { name }),
    // Throws again instead of swallowing the failure, so that the dialog learns that nothing was
    // started.
    start: wish =>
      api.runApp(app.id, wish).catch((error: Error) => {
        throw new Error(t('chat.slash.appStartFailed', { msg: error.message }));
      }),
  });
  if (isStarted) useToast().toast.success(t('chat.slash.appStarted', { name }));
}
