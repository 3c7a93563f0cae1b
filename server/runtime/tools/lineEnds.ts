import { lineEndOf, plainEnds, withEnds } from '../../shared/rules/text/lineEnds.ts';

/** The end of a line, or a letter with its accents and parts, which Macs write as signs of their own. */
const LETTER = /\r\n|[\u1100-\u115f\uac00-\ud7a3][\u1160-\u11ff]+|\P{M}\p{M}+|./gsu;
const asTyped = (text: string): string => plainEnds(text).normalize('NFC');

/** What stands around each place of a text, whichever way its lines end and its letters are written there. */
export function splitAt(content: string, text: string): string[] {
  if (content.includes(text) && (text.includes('\r') || !content.includes('\r\n')))
    return content.split(text);
  const wanted = asTyped(text);
  const letters = content.matchAll(LETTER);
  let at = 0;
  const take = (length: number) => {
    const start = at;
    for (let left = length; left > 0; ) {
      const [letter] = letters.next().value!;
      at += letter.length;
      left -= asTyped(letter).length;
    }
    return content.slice(start, at);
  };
  const before = asTyped(content).split(wanted).slice(0, -1);
  const pieces = before.map(part => {
    const piece = take(part.length);
    take(wanted.length);
    return piece;
  });
  return [...pieces, content.slice(at)];
}

/** What replaces a text, with the line ends that the others have, unless these are what is to change. */
export const asWrittenIn = (content: string, text: string, replacement: string): string =>
  plainEnds(text) === plainEnds(replacement) ? replacement : withEnds(replacement, lineEndOf(content));
