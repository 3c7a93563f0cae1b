import { mergeTexts } from '../../shared/editing/mergeTexts.ts';
import type { ComposedDraft } from './draft.ts';
import { letterHtml, letterText } from './letter.ts';

interface Versions {
  /** What both started from. */
  base: ComposedDraft;
  mine: ComposedDraft;
  theirs: ComposedDraft;
}

/**
 * Brings together what the user and somebody else have made of a draft at the same time. Where both changed the same
 * place, the user's words stay, and `isContested` says so.
 */
export function mergeDrafts(versions: Versions): { draft: ComposedDraft; isContested: boolean } {
  const { base, mine, theirs } = versions;
  const { isContested, ...letter } = mergeLetters(versions);
  const people = (list: 'to' | 'cc' | 'bcc') =>
    mergeLists(base[list], mine[list], theirs[list], ({ address }) => address.toLowerCase());
  const fileId = (file: ComposedDraft['attachments'][number]) => file.attachmentId ?? file.uploadId;
  const draft = {
    ...theirs,
    ...letter,
    subject: mine.subject === base.subject ? theirs.subject : mine.subject,
    to: people('to'),
    cc: people('cc'),
    bcc: people('bcc'),
    attachments: mergeLists(base.attachments, mine.attachments, theirs.attachments, fileId),
  };
  const subjects = new Set([base.subject, mine.subject, theirs.subject]);
  return { draft, isContested: isContested || subjects.size === 3 };
}

function mergeLetters({ base, mine, theirs }: Versions) {
  const isUnchanged = ({ html, text }: ComposedDraft) => html === base.html && text === base.text;
  const whole = ({ html, text }: ComposedDraft) => ({ html, text, isContested: false });
  if (isUnchanged(mine)) return whole(theirs);
  if (isUnchanged(theirs)) return whole(mine);
  const { text: html, isContested } = mergeTexts({
    base: paragraphs(base),
    mine: paragraphs(mine),
    theirs: paragraphs(theirs),
  });
  return { html, text: letterText(html), isContested };
}

/** Between the parts of a list or quote. */
const PART = /(?<=<(?:ul|ol|blockquote)\b[^>]*>|<\/(?:p|ul|ol|li|blockquote)>)(?=<(?!\/li))/g;

/** With empty lines between the paragraphs, and lines in lists and quotes, as that is where texts are taken apart. */
function paragraphs(letter: ComposedDraft): string {
  const page = document.createElement('template');
  page.innerHTML = letterHtml(letter);
  return [...page.content.children].map(({ outerHTML }) => outerHTML.replace(PART, '\n')).join('\n\n');
}

/** What one of them has taken away goes, and what one has added comes. */
function mergeLists<Item>(base: Item[], mine: Item[], theirs: Item[], idOf: (item: Item) => unknown): Item[] {
  const has = (list: Item[], item: Item) => list.some(other => idOf(other) === idOf(item));
  return [
    ...mine.filter(item => has(theirs, item) || !has(base, item)),
    ...theirs.filter(item => !has(mine, item) && !has(base, item)),
  ];
}
