import { oneLine } from '../text/oneLine.ts';
import { plainMarkdown } from '../text/plainMarkdown.ts';
import { rowAddress } from './rowLink.ts';

const MAX_TITLE_CHARS = 60;

export interface NamedRow {
  id: string;
  title: string;
  /** What else there is to say about it. */
  remark?: string;
}

/** Rows as a notice lists them, each to be opened from there. */
export const rowLines = (tableId: string, rows: NamedRow[]): string =>
  rows
    .map(({ id, title, remark }) => {
      const link = `[${plainMarkdown(oneLine(title, MAX_TITLE_CHARS))}](${rowAddress({ tableId, rowId: id })})`;
      return `- ${link}${remark ? `: ${remark}` : ''}`;
    })
    .join('\n');
