import { isUtf8 } from 'node:buffer';
import { wordSegments } from './rules/text/wordSegments.ts';

/** As much of a text as tells how all of it is written. */
const SAMPLE_BYTES = 64 * 1024;

/** These say what each byte means, or mark it with others: text in them looks like plain ASCII. */
const STATEFUL = new Set(['iso-2022-jp', 'utf-16le', 'utf-16be']);
/** What programs write that don't know better; any bytes are valid in the last one. */
const VAGUE = new Set(['utf-8', 'windows-1252']);

/** The text of a file, however it is written. */
export const decodeText = (bytes: Uint8Array): string => new TextDecoder(encodingOfFile(bytes)).decode(bytes);

/** Only what is no UTF-8 is asked for more: a page may well explain `charset`. */
export const encodingOfFile = (bytes: Uint8Array): string => (isUtf8(bytes) ? 'utf-8' : encodingOf(bytes));

/**
 * How a text is written. What its author says of it, or its own HTML, is believed as long as the bytes agree; otherwise
 * it is UTF-8, or what Chinese or Western computers write.
 */
export function encodingOf(bytes: Uint8Array, declared?: string): string {
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  const said = knownEncoding(declared);
  if (said && STATEFUL.has(said)) return said;
  const meant = said && !VAGUE.has(said) ? said : (encodingInHtml(sample) ?? said);
  const isSpecific = meant !== undefined && !VAGUE.has(meant) && !STATEFUL.has(meant);
  if (isUtf8(bytes)) {
    // A short text of another encoding may happen to be valid, but not one with longer characters.
    const isShort = isSpecific && !/[\u0800-\uffff]/.test(new TextDecoder().decode(sample));
    return isShort ? meant : 'utf-8';
  }
  const marked = encodingByMark(bytes);
  if (marked) return marked;
  const foreign = foreignPart(bytes);
  if (isSpecific && isValid(foreign, meant)) return meant;
  return isBrokenUtf8(foreign) ? 'utf-8' : likelyEncoding(foreign);
}

function encodingByMark([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** A long table may name its first customer with an accent far behind its beginning. */
function foreignPart(bytes: Uint8Array): Uint8Array {
  const start = bytes.findIndex(byte => byte > 0x7f);
  return bytes.subarray(start, start + SAMPLE_BYTES);
}

/** The standard name; nothing for what this computer can't read. */
export function knownEncoding(name: string | undefined): string | undefined {
  try {
    return name ? new TextDecoder(name).encoding : undefined;
  } catch {
    return undefined;
  }
}

function encodingInHtml(sample: Uint8Array): string | undefined {
  const head = Buffer.from(sample.subarray(0, 4096)).toString('latin1');
  return knownEncoding(/<meta[^>]{0,200}charset\s{0,9}=\s{0,9}["']?([-\w]{1,40})/i.exec(head)?.[1]);
}

/** The sample may end within a character. */
function isValid(sample: Uint8Array, encoding: string): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(sample, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/** Lists and gateways cut texts anywhere, even within a character. */
function isBrokenUtf8(sample: Uint8Array): boolean {
  const text = new TextDecoder().decode(sample);
  const count = (signs: RegExp) => text.match(signs)?.length ?? 0;
  const errors = count(/\ufffd/g);
  // Three bytes of another encoding hardly ever happen to be one character.
  return errors * 10 < count(/[^\x00-\x7f]/g) || errors * 3 < count(/[\u0800-\ufffc]/g);
}

type Rate = (lead: number, trail: number) => number;

/** How usual a pair of bytes is: punctuation and common characters have the first places, rare ones the later. */
const CHINESE: Record<string, Rate> = {
  gb18030: (lead, trail) => {
    if (trail < 0xa1 || lead < 0xa1 || lead > 0xf7) return 0;
    return lead <= 0xa3 || (lead >= 0xb0 && lead <= 0xd7) ? 1 : lead >= 0xd8 ? 0.6 : 0;
  },
  big5: (lead, trail) => {
    const isTrail = (trail >= 0x40 && trail <= 0x7e) || trail >= 0xa1;
    if (!isTrail || lead < 0xa1 || lead > 0xf9) return 0;
    return lead <= 0xc6 ? 1 : lead >= 0xc9 ? 0.3 : 0;
  },
};

/** For bytes that are no UTF-8. */
export function likelyEncoding(sample: Uint8Array): string {
  const possible = Object.entries(CHINESE)
    .filter(([, rate]) => likelihoodOf(sample, rate) >= 0.5)
    .map(([encoding]) => encoding);
  if (possible.length < 2) return possible[0] ?? 'windows-1252';
  // Read wrongly, words fall apart into single characters.
  const [gb18030, big5] = possible.map(encoding => countWords(sample, encoding)) as [number, number];
  return big5 < gb18030 ? 'big5' : 'gb18030';
}

function countWords(sample: Uint8Array, encoding: string): number {
  const text = new TextDecoder(encoding).decode(sample.subarray(0, 1000), { stream: true });
  return wordSegments(text).length;
}

function likelihoodOf(sample: Uint8Array, rate: Rate): number {
  let [sum, count, inRow, longestRow] = [0, 0, 0, 0];
  for (let at = 0; at < sample.length; at += 1) {
    const lead = sample[at]!;
    if (lead < 0x80) {
      inRow = 0;
      continue;
    }
    const points = rate(lead, sample[at + 1] ?? 0);
    sum += points;
    count += 1;
    inRow = points > 0 ? inRow + 1 : 0;
    longestRow = Math.max(longestRow, inRow);
    if (points > 0) at += 1;
  }
  // One such character alone is two accented letters.
  return longestRow > 1 ? sum / count : 0;
}
