import { FileError } from '../fileError.ts';

const REPLACEMENT = '\uFFFD';

/** Among the signs below the blank, those that texts have: they move the cursor, end a page or begin a colour. */
const IN_TEXTS = new Set('\b\t\n\v\f\r\x1b');
const LOOKED_AT = 100_000;
/** Of the signs that no text has. */
const LARGEST_SHARE = 0.05;

/** Text as UTF-8 or UTF-16, or as GB18030, in which spreadsheet programs write Chinese tables. */
export function decodeText(bytes: Uint8Array): string {
  const text = decode(bytes);
  const start = [...text.slice(0, LOOKED_AT)];
  const strange = start.filter(sign => sign === REPLACEMENT || (sign < ' ' && !IN_TEXTS.has(sign)));
  if (strange.length > 1 && strange.length > LARGEST_SHARE * start.length) throw new FileError('damaged');
  return text;
}

function decode(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  const text = new TextDecoder().decode(bytes);
  // One broken character doesn't make another encoding of a long text.
  return isMostlyBroken(text) ? new TextDecoder('gb18030').decode(bytes) : text;
}

function isMostlyBroken(text: string): boolean {
  if (!text.includes(REPLACEMENT)) return false;
  let broken = 0;
  let sound = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    if (unit === 0xfffd) broken++;
    else if (unit > 0x7f) sound++;
  }
  return broken > sound;
}
