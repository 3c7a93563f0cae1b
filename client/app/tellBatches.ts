/*
 * Tells the end of a batch as a toast, whether it ran here or in a team. Both kinds of news wait
 * for the later texts before anything is translated. A team's batch first goes through
 * tellTeamBatch, which tells the requested rows apart and hands the rest on in the shape that tell
 * takes.
 */
import type { TableEvents } from '../../server/shared/records/tables.ts';
import { textOfCode } from '../shared/api/request.ts';
import { loadLaterTexts, translate as t } from '../shared/i18n.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { faultText } from '../shared/names/runFaults.ts';
import { useNavigation } from '../shared/stores/navigation.ts';
import { useToast } from '../shared/toast.ts';

/** A batch over the rows of a business table takes long: its end is told on whatever screen the user is. */
export function tellBatches(): () => void {
  return sseBus.follow({
    async table_batch_done(batch) {
      await loadLaterTexts();
      tell(batch);
    },
    async twin_execution_changed(news) {
      if (!('action' in news) || news.action !== 'batch') return;
      const batch = news.detail as TeamBatch;
      // News also comes while the batch runs: with 3 of 5 rows there is nothing to tell yet.
      if (batch.rows.length < batch.total) return;
      await loadLaterTexts();
      tellTeamBatch(batch);
    },
  });
}

interface TeamBatch {
  tableId: string;
  total: number;
  done: number;
  failed: number;
  rows: {
    rowId: string;
    success: boolean;
    status?: string;
    error: string | null;
    isUnattended?: true;
  }[];
  titles: Record<string, string>;
}

function tellTeamBatch({ tableId, total, done, failed, rows, titles }: TeamBatch): void {
  // Others do these, some time.
  const asked = rows.filter(({ success, status }) => success && status === 'requested').length;
  const { toast } = useToast();
  if (rows.some(({ isUnattended }) => isUnattended)) {
    toast.warn(t('mapSharing.team.batchUnattended', { n: asked }));
  } else if (asked > 0) toast.success(t('mapSharing.team.batchAsked', { n: asked }));
  // Nothing is left to tell when every row was only requested.
  if (asked === total) return;
  const failures = rows
    .filter(({ success }) => !success)
    .map(row => ({ rowId: row.rowId, reason: textOfCode(row.error) ?? row.error ?? '' }));
  // Requested rows count as done in the batch, so they leave both numbers: of 10 rows with 9 done,
  // 1 failed and 4 requested, this tells 5 done of 6.
  tell({
    tableId,
    total: total - asked,
    done: done - asked,
    failed,
    failures,
    titles,
  } as TableEvents['table_batch_done']);
}

function tell(batch: TableEvents['table_batch_done']): void {
  const { tableId, done, failed, total, failures = [], titles = {}, unstarted } = batch;
  const { toast } = useToast();
  const nameOf = (rowId: string) => titles[rowId] ?? rowId.slice(0, 8);
  // An empty list counts too: the batch was stopped, but no row was left, which has a text of its
  // own.
  if (unstarted) {
    const rows = unstarted.map(nameOf).join(', ');
    toast.warn(t(rows ? 'table.batchStopped' : 'table.batchStoppedLast', { done, total, rows }), 0);
    return;
  }
  if (failed === 0) {
    toast.success(t('table.batchDoneOk', { done, total }));
    return;
  }
  // Only the first failure is named and can be opened. When failed is above 0 but no failure is
  // listed, a dash stands for the row and the toast offers nothing.
  const [first] = failures;
  const row = first ? nameOf(first.rowId) : '—';
  const reason = faultText(first?.reason ?? '');
  const text = t('table.batchDoneFail', { done, failed, total, row, reason });
  const open = () => first && useNavigation().openRow({ tableId, rowId: first.rowId });
  if (first) toast.offer(text, { label: t('table.openRow'), run: open });
  else toast.error(text);
}
