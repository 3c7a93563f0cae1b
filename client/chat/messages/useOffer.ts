import { computed } from 'vue';
import { useI18n } from 'vue-i18n';
import { useMiniAppStore } from '../../shared/stores/miniApp.ts';
import { useNavigation } from '../../shared/stores/navigation.ts';
import { useToast } from '../../shared/toast.ts';
import type { ChatMessage } from '../store/records.ts';
import { showJob } from '../work.ts';

/** What helps the user on from a message: another screen that it is about; null for most. */
export function useOffer(message: () => ChatMessage) {
  const { t } = useI18n();
  const { toast } = useToast();
  const navigation = useNavigation();
  const miniApp = useMiniAppStore();

  async function showApp(appId: string): Promise<void> {
    try {
      // Whoever edits an app comes back to the editor.
      if (miniApp.edited === undefined) await miniApp.open(appId);
      await navigation.openTab('apps');
    } catch (error) {
      toast.error((error as Error).message);
    }
  }

  return computed(() => {
    const { action, jobId, appId } = message();
    if (action === 'add-model') {
      return { label: t('app.setup.steps.llm'), open: () => navigation.openSettings('llm') };
    }
    if (action !== 'view-job-history' || !jobId) return null;
    const open = () => (appId ? showApp(appId) : showJob(jobId, 'history'));
    return { label: t('chat.message.viewJobHistory'), open };
  });
}
