import { onBeforeUnmount, ref } from 'vue';
import type { ImportResult, PreparedImport } from '../../../../server/shared/records/appPackages.ts';
import { api } from '../../api/index.ts';
import { type RequestError, Unreachable } from '../../api/request.ts';
import { translate as t } from '../../i18n.ts';
import { useToast } from '../../toast.ts';

const READING_MS = 8000;

/** Takes in what was prepared, as the user has decided, and tells how that has ended. */
export function useInstallation({ tmpDir, preview }: PreparedImport) {
  const { toast } = useToast();
  /** Where the state from before is, when it couldn't be brought back; nothing is tried again then. */
  const recoveryDir = ref<string | null>(null);
  /** Why nobody has heard how the last attempt ended. */
  let lost = '';

  let isClosed = false;
  onBeforeUnmount(() => {
    isClosed = true;
  });

  /** Answers whether the app is here. */
  async function install(choices: object): Promise<boolean> {
    try {
      tellEnd(await api.importAppConfirm(tmpDir, choices));
      return true;
    } catch (error) {
      return explain(error as RequestError);
    }
  }

  function explain(error: RequestError): boolean {
    const { message: msg, data } = error;
    // What was prepared is gone once it has been taken in.
    if (lost && data?.code === 'APP_IMPORT_EXPIRED') {
      toast.warn(t('apps.import.verificationInterrupted', { msg: lost }), READING_MS);
      return true;
    }
    if (error instanceof Unreachable) lost = msg.replace(/[.。]$/, '');
    if (data?.retrySafe === false) {
      recoveryDir.value = data.recoveryDir ?? '';
      // The wizard says so too, but nobody may miss it who has closed that.
      if (isClosed) toast.warn(t('apps.import.retryUnsafe', { path: recoveryDir.value }), 0);
    }
    toast.error(t('apps.toast.importFailed', { msg }));
    return false;
  }

  function tellEnd({ overwritten, verificationError: msg, verification, ready }: ImportResult): void {
    if (msg) toast.warn(t('apps.import.verificationInterrupted', { msg }), READING_MS);
    else if (verification?.status === 'failed') toast.warn(t('apps.import.runtimeFailed'), READING_MS);
    else if (verification && !ready && preview.ui) toast.warn(t('apps.import.uiUnverified'), READING_MS);
    else toast.success(t(`apps.toast.${overwritten ? 'overwritten' : 'imported'}`));
  }

  return { recoveryDir, install };
}
