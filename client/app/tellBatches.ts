import type { TableEvents } from '../../server/shared/records/tables.ts';
import { loadLaterTexts, translate as t } from '../shared/i18n.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { faultText } from '../shared/runFaults.ts';
import { useNavigation } from '../shared/stores/navigation.ts';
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

function tell(batch: TableEvents['table_batch_done']): void {
  const { tableId, done, failed, total, failures = [], titles = {}, unstarted } = batch;
  const { toast } = useToast();
  const nameOf = (rowId: string) => titles[rowId] ?? rowId.slice(0, 8);
  if (unstarted) {
    const rows = unstarted.map(nameOf).join(', ');
    toast.warn(t(rows ? 'table.batchStopped' : 'table.batchStoppedLast', { done, total, rows }), 0);
    return;
  }
  if (failed === 0) {
    toast.success(t('table.batchDoneOk', { done, total }));
    return;
  }
  const [first] = failures;
  const row = first ? nameOf(first.rowId) : '—';
  const reason = faultText(first?.reason ?? '');
  const text = t('table.batchDoneFail', { done, failed, total, row, reason });
  const open = () => first && useNavigation().openRow({ tableId, rowId: first.rowId });
  if (first) toast.offer(text, { label: t('table.openRow'), run: open });
  else toast.error(text);
}
