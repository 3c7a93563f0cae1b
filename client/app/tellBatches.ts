import type { TableEvents } from '../../server/shared/records/tables.ts';
import { loadLaterTexts, translate as t } from '../shared/i18n.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { useToast } from '../shared/toast.ts';

/** A batch over the rows of a business table takes long: its end is told on whatever screen the user is. */
export function tellBatches(): () => void {
  return sseBus.follow({
    async table_batch_done(batch) {
      await loadLaterTexts();
      tell(batch);
    },
  });
}

function tell({ done, failed, total, failures = [] }: TableEvents['table_batch_done']): void {
  const { toast } = useToast();
  if (failed === 0) {
    toast.success(t('table.batchDoneOk', { done, total }));
    return;
  }
  const [first] = failures;
  const row = first?.rowId.slice(0, 8) ?? '—';
  toast.error(t('table.batchDoneFail', { done, failed, total, row, reason: first?.reason ?? '' }));
}
