import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

/** Ends the run of a workflow of an app, and says how that went. Each workflow runs in a job of its own. */
export async function cancelRun(appId: string, alias: string): Promise<void> {
  const { toast } = useToast();
  try {
    const { workflows } = await api.getAppWorkflows(appId);
    const own = workflows.find(workflow => workflow.alias === alias);
    await api.cancelJob(own?.jobId ?? appId);
    toast.success(t('apps.toast.cancelSent'));
  } catch (error) {
    toast.error(t('apps.toast.cancelFailed', { msg: (error as Error).message }));
  }
}
