/*
 * Makes the HTML that the editor is filled with. HTML wins if there is any, with its tables turned
 * into lines; otherwise the plain text is split at empty lines, and `paragraphs` calls itself for
 * what stands behind `>` signs.
 */
import { escapeHtml } from '../../../server/shared/rules/text/escapeHtml.ts';
import type { ComposedDraft } from './draft.ts';
import { tablesAsLines } from './tableLines.ts';

/**
 * Ends the recursion: a line of 100,000 `> ` signs gives five nested quotes, and the signs that
 * are left become escaped text.
 */
const DEEPEST_QUOTE = 5;

/** What the editor begins with: a text without HTML has a paragraph for each of its parts. */
export function firstContent({ html, text }: Pick<ComposedDraft, 'html' | 'text'>): string {
  return tablesAsLines(html) || paragraphs(text, DEEPEST_QUOTE);
}

function paragraphs(text: string, depth: number): string {
  const parts = text.split(/(?:\r?\n){2,}/).map(part => {
    const lines = part.split(/\r?\n/);
    const isQuoted = (line: string | undefined) => depth > 0 && /^>(?: |$)/.test(line ?? '');
    const blocks: string[][] = [];
    for (const [at, line] of lines.entries()) {
      if (at > 0 && isQuoted(line) === isQuoted(lines[at - 1])) blocks.at(-1)!.push(line);
      else blocks.push([line]);
    }
    return blocks
      .map(block => {
        if (!isQuoted(block[0])) return `<p>${block.map(escapeHtml).join('<br>')}</p>`;
        const quoted = block.map(line => line.replace(/^> ?/, '')).join('\n');
        return `<blockquote>${paragraphs(quoted, depth - 1)}</blockquote>`;
      })
      .join('');
  });
  return parts.join('');
}
