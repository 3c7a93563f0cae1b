import { isUtf8 } from 'node:buffer';

const CHINESE = new TextDecoder('gb18030');
const WESTERN = new TextDecoder('latin1');

/**
 * Old programs write names and subjects as their computer stores them, and don't say how. Takes and answers a character
 * for each byte, as the parser does; what is answered is UTF-8.
 */
export function asUtf8(header: string): string {
  const bytes = Buffer.from(header, 'latin1');
  if (isUtf8(bytes)) return header;
  const chinese = CHINESE.decode(bytes);
  // One such character alone is two accented letters.
  const text = /\p{Script=Han}{2}/u.test(chinese) ? chinese : WESTERN.decode(bytes);
  return Buffer.from(text).toString('latin1');
}
