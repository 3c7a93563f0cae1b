import { oneLine } from '../text/oneLine.ts';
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
      const link = `[${asLabel(title)}](${rowAddress({ tableId, rowId: id })})`;
      return `- ${link}${remark ? `: ${remark}` : ''}`;
    })
    .join('\n');

/** As the text of a link in Markdown, in which none of its signs is one. */
const asLabel = (title: string): string =>
  oneLine(title, MAX_TITLE_CHARS).replaceAll(/[\\`*_[\]<>&$~|]/g, sign => `&#${sign.codePointAt(0)};`);
