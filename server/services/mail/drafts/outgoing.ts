import { t } from '../../../i18n/index.ts';
import { escapeHtml } from '../../../shared/rules/escapeHtml.ts';
import { textOfHtml } from '../mime/htmlText.ts';
import type { DraftContent } from './content.ts';

/** What a draft says when it goes out: a forwarded mail stands below what was typed, in the text as in the HTML. */
export function outgoingBody({ text, html, forwarded }: DraftContent): { text: string; html: string } {
  if (!forwarded) return { text, html };
  const title = t('mail.draft.original');
  const [typed = ''] = text.split(title, 1);
  const paragraph = escapeHtml(typed.trim());
  const own = html || (paragraph && `<p>${paragraph.replace(/\r?\n/g, '<br>')}</p>`);
  return {
    text: text.includes(title) ? text : `${text}\n\n${textOfHtml(forwarded)}`,
    html: `${own}\n${forwarded}`,
  };
}
