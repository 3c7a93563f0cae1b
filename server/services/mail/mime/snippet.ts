import { textOfHtml } from './htmlText.ts';

const MAX_LENGTH = 500;
/** What programs write in place of links and pictures when they make text of HTML. */
const ADDRESSES = /\[(?:https?|cid|mailto):[^[\]]*\]/gi;

/** The beginning of a message in one line. */
export function snippetOf(text: string, html: string): string {
  return beginning(text) || beginning(textOfHtml(html));
}

function beginning(text: string): string {
  let snippet = '';
  for (const [written] of text.matchAll(/\S+/g)) {
    const word = written.replace(ADDRESSES, '');
    if (!word) continue;
    snippet += snippet ? ` ${word}` : word;
    if (snippet.length >= MAX_LENGTH) break;
  }
  return snippet.slice(0, MAX_LENGTH);
}
