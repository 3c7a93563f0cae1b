export interface SplitPiece {
  channel: 'content' | 'reasoning';
  text: string;
}

const OPEN = '<think>';
const CLOSE = '</think>';

/** Separates reasoning that a model writes between tags into its answer, also when a tag arrives in pieces. */
export function createThinkSplitter() {
  let thinking = false;
  /** What may still become a tag. */
  let held = '';

  const piece = (text: string): SplitPiece[] =>
    text === '' ? [] : [{ channel: thinking ? 'reasoning' : 'content', text }];

  return {
    feed(text: string): SplitPiece[] {
      const pieces: SplitPiece[] = [];
      let rest = held + text;
      while (true) {
        const tag = thinking ? CLOSE : OPEN;
        const at = rest.indexOf(tag);
        if (at < 0) {
          const kept = lengthOfBegunTag(rest, tag);
          held = rest.slice(rest.length - kept);
          pieces.push(...piece(rest.slice(0, rest.length - kept)));
          return pieces;
        }
        pieces.push(...piece(rest.slice(0, at)));
        thinking = !thinking;
        rest = rest.slice(at + tag.length);
      }
    },
    flush(): SplitPiece[] {
      const pieces = piece(held);
      held = '';
      return pieces;
    },
  };
}

/** How much of the text's end is the beginning of the tag; a tag has its only "<" at its start. */
function lengthOfBegunTag(text: string, tag: string): number {
  const at = text.lastIndexOf('<');
  return at >= 0 && tag.startsWith(text.slice(at)) ? text.length - at : 0;
}
