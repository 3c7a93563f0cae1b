import { t } from '../../../i18n/index.ts';
import { runTransaction } from '../../../models/db.ts';
import { endBatches, type UnfinishedBatch } from '../../../models/mapTables/batches.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { tellRows } from './tellRows.ts';

/** Tells the user which rows an earlier backend was working on, and which it had still to come to, when it ended. */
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
  const named = rows.flatMap(({ id, isBegun }) => {
    const row = getRow(id);
    return row ? { id, title: titleOfRow(row, table), ...(isBegun && { remark: t('map.rowInWork') }) } : [];
  });
  tellRows('batchBroken', { table, jobId }, named);
}
