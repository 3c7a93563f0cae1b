import { decodeText } from '../../../../shared/encoding.ts';
import { FileError } from '../fileError.ts';

/** Among the signs below the blank, those that texts have: they move the cursor, end a page or begin a colour. */
const IN_TEXTS = new Set('\b\t\n\v\f\r\x1b');
const LOOKED_AT = 100_000;
/** Of the signs that no text has. */
const LARGEST_SHARE = 0.05;

/** What bytes say that are a text; others are no file for a library. */
export function readText(bytes: Uint8Array): string {
  const text = decodeText(bytes);
  const start = [...text.slice(0, LOOKED_AT)];
  const strange = start.filter(sign => sign === '\uFFFD' || (sign < ' ' && !IN_TEXTS.has(sign)));
  if (strange.length > 1 && strange.length > LARGEST_SHARE * start.length) throw new FileError('damaged');
  return text;
}
