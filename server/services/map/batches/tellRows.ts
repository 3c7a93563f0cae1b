import { t } from '../../../i18n/index.ts';
import { titleForUsers } from '../../../models/appWorkflows.ts';
import { notifyUser } from '../../../models/notices.ts';
import { rowAddress } from '../../../shared/rules/tables/rowLink.ts';

const MAX_TITLE_CHARS = 60;

export interface NamedRow {
  id: string;
  title: string;
  /** What else there is to say about it. */
  remark?: string;
}

/** Names the rows of a batch that weren't worked on to the end, each to be opened from the notice. */
export function tellRows(
  what: 'batchBroken' | 'batchStopped' | 'batchFailed',
  { table, jobId }: { table: { id: string; name: string }; jobId: string },
  rows: NamedRow[],
): void {
  if (rows.length === 0) return;
  const lines = rows.map(({ id, title, remark }) => {
    const link = `[${asLabel(title)}](${rowAddress({ tableId: table.id, rowId: id })})`;
    return `- ${link}${remark ? `: ${remark}` : ''}`;
  });
  const names = { table: table.name, job: titleForUsers(jobId) || jobId };
  notifyUser('agent_notice', t(`map.${what}`, { ...names, rows: lines.join('\n') }));
}

/** As the text of a link in Markdown, in which none of its signs is one. */
function asLabel(title: string): string {
  const line = title.replaceAll(/\s+/g, ' ');
  const short = line.length > MAX_TITLE_CHARS ? `${line.slice(0, MAX_TITLE_CHARS)}…` : line;
  return short.replaceAll(/[\\`*_[\]<>&$~|]/g, sign => `&#${sign.codePointAt(0)};`);
}
