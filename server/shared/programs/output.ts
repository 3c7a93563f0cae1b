import { isUtf8 } from 'node:buffer';
import { SYSTEM_LOCALE } from '../../config.ts';
import { decodeText, encodingOf } from '../encoding.ts';

/** A line that goes on longer is read in pieces. */
const LONGEST_LINE_BYTES = 64 * 1024;

/** What programs write on a Chinese Windows that don't write UTF-8: a single character doesn't show it. */
const USUAL = process.platform === 'win32' && /^(zh|$)/i.test(SYSTEM_LOCALE) ? 'gbk' : undefined;

/** The text of what a program has printed, which may end within a character. */
export function decodeOutput(bytes: Uint8Array, usual = USUAL): string {
  return utf8Text(bytes) ?? new TextDecoder(encodingOf(bytes, usual)).decode(bytes);
}

/** The same of UTF-8; null of all else. */
export function utf8Text(bytes: Uint8Array): string | null {
  const whole = bytes.subarray(0, bytes.length - openCharacter(bytes));
  return isUtf8(whole) ? decodeText(whole) : null;
}

/** How many bytes at the end are the beginning of a character in UTF-8. */
function openCharacter(bytes: Uint8Array): number {
  for (let count = 1; count <= 3; count++) {
    const byte = bytes.at(-count) ?? 0;
    const isLead = byte >= 0xc0;
    if (isLead) return count < (byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2) ? count : 0;
    if (byte < 0x80) return 0;
  }
  return 0;
}

/** Reads an output as it arrives, a line at a time, so that no character is torn. */
export function outputReader() {
  let open: Uint8Array = Buffer.alloc(0);
  return {
    /** The lines that have ended with this piece. */
    read(piece: Uint8Array): string {
      const bytes = Buffer.concat([open, piece]);
      const isLong = bytes.length > LONGEST_LINE_BYTES;
      const end = isLong ? bytes.length - openCharacter(bytes) : bytes.lastIndexOf('\n') + 1;
      open = bytes.subarray(end);
      return decodeOutput(bytes.subarray(0, end));
    },
    /** What has arrived of the next line. */
    rest: () => decodeOutput(open),
  };
}
