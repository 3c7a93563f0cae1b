import { textOfHtml } from './htmlText.ts';

const MAX_LENGTH = 500;

/** The beginning of a message in one line. */
export function snippetOf(text: string, html: string): string {
  return beginning(text) || beginning(textOfHtml(html));
}

function beginning(text: string): string {
  let snippet = '';
  for (const [word] of text.matchAll(/\S+/g)) {
    snippet += snippet ? ` ${word}` : word;
    if (snippet.length >= MAX_LENGTH) break;
  }
  return snippet.slice(0, MAX_LENGTH);
}
