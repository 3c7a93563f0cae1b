import type { ImportResult, PreparedImport } from '../../../../server/shared/records/appPackages.ts';
import { api, type RequestError } from '../../api/index.ts';
import { translate as t } from '../../i18n.ts';
import { useToast } from '../../toast.ts';

const READING_MS = 8000;

/**
 * Takes in a package as the user has decided, and tells how that has ended; answers nothing when it failed. `onStranded`
 * hears where the state from before lies, when even that couldn't be brought back.
 */
export async function install(
  { tmpDir, preview }: PreparedImport,
  choices: object,
  onStranded: (folder: string) => void,
): Promise<ImportResult | null> {
  const { toast } = useToast();
  try {
    const result = await api.importAppConfirm(tmpDir, choices);
    tellEnd(result, preview.ui !== null);
    return result;
  } catch (error) {
    const { message, data } = error as RequestError;
    const folder = data?.recoveryDir ?? '';
    if (data?.retrySafe === false) {
      onStranded(folder);
      // Nobody may miss it, whatever they look at by now.
      toast.warn(t('apps.import.retryUnsafe', { path: folder }), 0);
    }
    toast.error(t('apps.toast.importFailed', { msg: message }));
    return null;
  }
}

function tellEnd(
  { overwritten, verificationError, verification, ready }: ImportResult,
  hasPage: boolean,
): void {
  const { toast } = useToast();
  if (verificationError) {
    toast.warn(t('apps.import.verificationInterrupted', { msg: verificationError }), READING_MS);
  } else if (verification?.status === 'failed') toast.warn(t('apps.import.runtimeFailed'), READING_MS);
  else if (verification && !ready && hasPage) toast.warn(t('apps.import.uiUnverified'), READING_MS);
  else toast.success(t(`apps.toast.${overwritten ? 'overwritten' : 'imported'}`));
}
