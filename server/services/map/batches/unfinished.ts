import { t } from '../../../i18n/index.ts';
import { runTransaction } from '../../../models/db.ts';
import { getJob } from '../../../models/job.ts';
import { endBatches, type KeptBatch } from '../../../models/mapTables/batches.ts';
import { getRow } from '../../../models/mapTables/rows.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { notifyUser } from '../../../models/notices.ts';
import { titleOfRow } from '../../../shared/rules/rowTitles.ts';

const MAX_TITLE_CHARS = 60;

/**
 * Tells the user which rows an earlier backend had still to come to when it ended. Those that it was working on have runs,
 * which say so themselves.
 */
export function reconcileBatches(): void {
  try {
    runTransaction(() => endBatches().forEach(tell));
  } catch (error) {
    // A full disk doesn't keep the backend from starting; the next start tells it.
    console.error('[TableBatch] Unfinished batches could not be told:', (error as Error).message);
  }
}

function tell({ tableId, jobId, rowIds }: KeptBatch): void {
  const table = getTable(tableId);
  const rows = rowIds.map(getRow).filter(row => row !== null);
  if (!table || rows.length === 0) return;
  const titles = rows.map(row => `- ${shorten(titleOfRow(row, table))}`);
  const names = { table: table.name, job: getJob(jobId)?.title ?? jobId };
  notifyUser('agent_notice', t('map.batchBroken', { ...names, rows: titles.join('\n') }));
}

function shorten(title: string): string {
  const line = title.replaceAll(/\s+/g, ' ');
  return line.length > MAX_TITLE_CHARS ? `${line.slice(0, MAX_TITLE_CHARS)}…` : line;
}
