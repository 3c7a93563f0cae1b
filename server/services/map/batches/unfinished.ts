import { t } from '../../../i18n/index.ts';
import { runTransaction } from '../../../models/db.ts';
import { endBatches, type UnfinishedBatch } from '../../../models/mapTables/batches.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { tellRows } from './tellRows.ts';

/** Tells the user which rows of its batches an earlier backend hadn't done when it ended, and why some had failed. */
export function reconcileBatches(): void {
  try {
    runTransaction(() => endBatches().forEach(tell));
  } catch (error) {
    // A full disk doesn't keep the backend from starting; the next start tells it.
    console.error('[TableBatch] Unfinished batches could not be told:', (error as Error).message);
  }
}

function tell({ tableId, jobId, rows }: UnfinishedBatch): void {
  const table = getTable(tableId);
  if (!table) return;
  const named = rows.flatMap(({ id, isBegun, failure }) => {
    const row = getRow(id);
    const remark = failure ?? (isBegun ? t('map.rowInWork') : undefined);
    return row ? { id, title: titleOfRow(row, table), remark } : [];
  });
  tellRows('batchBroken', { table, jobId }, named);
}
