import { partQuoted } from '../../../shared/rules/quotedMail.ts';
import { escapeHtml } from '../../../shared/rules/text/escapeHtml.ts';
import { textOfHtml } from '../mime/htmlText.ts';
import type { DraftContent } from './content.ts';

/** What a draft says when it goes out: a forwarded mail stands below what was typed, in the text as in the HTML. */
export function outgoingBody({ text, html, forwarded }: DraftContent): { text: string; html: string } {
  if (!forwarded) return { text, html };
  const { typed, quoted } = partQuoted(text);
  const paragraph = escapeHtml(typed.trim()).replace(/\r?\n/g, '<br>');
  const own = html || (paragraph && `<p>${paragraph}</p>`);
  return {
    text: quoted ? text : `${text}\n\n${textOfHtml(forwarded)}`,
    html: `${own}\n${forwarded}`,
  };
}
