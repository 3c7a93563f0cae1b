import type {
  DraftAttachment,
  MailDraft,
  MailDraftInput,
  MailMessage,
} from '../../../server/shared/records/mail.ts';
import { isMailAddress } from '../../../server/shared/rules/mailAddress.ts';
import type { Recipient } from './recipients.ts';

/** A draft in the composer; it has no id until it is saved for the first time. */
export type ComposedDraft = Pick<MailDraft, 'accountId' | 'mode' | 'subject' | 'text' | 'html'> &
  Partial<Pick<MailDraft, 'id' | 'messageId' | 'threadId' | 'createdBy' | 'updatedAt'>> & {
    to: Recipient[];
    cc: Recipient[];
    bcc: Recipient[];
    attachments: DraftAttachment[];
  };

export function newDraft(accountId: string): ComposedDraft {
  return {
    accountId,
    mode: 'new',
    to: [],
    cc: [],
    bcc: [],
    subject: '',
    text: '',
    html: '',
    attachments: [],
  };
}

/** The first address that no mail server would take; it stays in its field, and the rest can be saved. */
export function wrongAddress({ to, cc, bcc }: ComposedDraft): string | undefined {
  return [...to, ...cc, ...bcc].find(({ address }) => !isMailAddress(address))?.address;
}

export function hasContent(draft: ComposedDraft): boolean {
  const { id, to, cc, bcc, subject, text, html, attachments } = draft;
  const lists = [to, cc, bcc, attachments];
  const isWritten = html.replace(/<\/?(?:p|br)[^>]*>|\s/g, '') !== '';
  return Boolean(id || subject || text.trim() || isWritten) || lists.some(list => list.length > 0);
}

/** What is sent to save a draft. */
export function inputOf(draft: ComposedDraft): MailDraftInput {
  const { id, accountId, mode, subject, text, html, attachments, updatedAt: replaces } = draft;
  const valid = (people: Recipient[]) => people.filter(({ address }) => isMailAddress(address));
  const people = { to: valid(draft.to), cc: valid(draft.cc), bcc: valid(draft.bcc) };
  return { id, accountId, mode, ...people, subject, text, html, attachments, replaces };
}

/** The message of a thread that a draft answers, by its id on this computer. */
export function answeredMessage({ messageId }: ComposedDraft, messages: MailMessage[]): string | undefined {
  return messages.find(message => message.messageId === messageId)?.id;
}

/** What the editor begins with: a text without HTML has a paragraph for each of its parts. */
export function firstContent({ html, text }: Pick<ComposedDraft, 'html' | 'text'>): string {
  if (html) return html;
  const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
  const parts = text.split(/(?:\r?\n){2,}/).map(part => {
    const escaped = part.replace(/[&<>"]/g, character => entities[character]!);
    return `<p>${escaped.replace(/\r?\n/g, '<br>')}</p>`;
  });
  return parts.join('');
}
