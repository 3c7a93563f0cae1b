import { t } from '../../../i18n/index.ts';
import { reasonText } from '../../../i18n/reasonText.ts';
import { titleForUsers } from '../../../models/appWorkflows.ts';
import { notifyUser } from '../../../models/notices.ts';
import { type NamedRow, rowLines } from '../../../shared/rules/tables/rowLines.ts';

/** Names the rows of a batch that weren't worked on to the end, each to be opened from the notice. */
export function tellRows(
  what: 'batchBroken' | 'batchStopped' | 'batchFailed',
  { table, jobId }: { table: { id: string; name: string }; jobId: string },
  rows: NamedRow[],
): void {
  if (rows.length === 0) return;
  const told = rows.map(row => ({ ...row, remark: row.remark && reasonText(row.remark) }));
  const names = { table: table.name, job: titleForUsers(jobId) || jobId };
  notifyUser('agent_notice', t(`map.${what}`, { ...names, rows: rowLines(table.id, told) }));
}
