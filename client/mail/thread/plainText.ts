import { escapeHtml } from '../../../server/shared/rules/text/escapeHtml.ts';

/** Web and mail addresses. They end where a sentence goes on, in Chinese too, and every repetition has its limit. */
const ADDRESS =
  /\b(?:https?:\/\/|www\.)[\x21\x23-\x3b\x3d\x3f-\x7e]{1,2000}|\b[\w.%+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,8}/gi;

/** A mail without HTML, with every character as it was written, and its addresses as links. */
export function plainTextBody(text: string): string {
  const parts: string[] = [];
  let end = 0;
  for (const { 0: found, index } of text.matchAll(ADDRESS)) {
    const address = withoutPunctuation(found);
    parts.push(
      escapeHtml(text.slice(end, index)),
      `<a href="${escapeHtml(targetOf(address))}">${escapeHtml(address)}</a>`,
    );
    end = index + address.length;
  }
  const body = [...parts, escapeHtml(text.slice(end))].join('');
  return `<pre style="white-space:pre-wrap;font-family:inherit">${body}</pre>`;
}

/** What ends the sentence around an address, or the brackets, isn't part of it. */
function withoutPunctuation(found: string): string {
  const address = found.replace(/[.,;:!?'*]{1,9}$/, '');
  const isOpen = address.includes('(');
  return isOpen ? address : address.replace(/[)\]}]{1,9}[.,;:!?]{0,9}$/, '');
}

function targetOf(address: string): string {
  if (/^https?:/i.test(address)) return address;
  return /^www\./i.test(address) ? `https://${address}` : `mailto:${address}`;
}
