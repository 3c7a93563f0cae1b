import { isUtf8 } from 'node:buffer';
import { likelyEncoding } from '../../../shared/encoding.ts';

/**
 * Old programs write names and subjects as their computer stores them, and don't say how. Takes and answers a character
 * for each byte, as the parser does; what is answered is UTF-8.
 */
export function asUtf8(header: string): string {
  const bytes = Buffer.from(header, 'latin1');
  if (isUtf8(bytes)) return header;
  const text = new TextDecoder(likelyEncoding(bytes)).decode(bytes);
  return Buffer.from(text).toString('latin1');
}
