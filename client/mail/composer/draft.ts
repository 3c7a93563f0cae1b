import type { DraftAttachment, MailDraft, MailDraftInput } from '../../../server/shared/records/mail.ts';
import { isMailAddress } from '../../../server/shared/rules/mailAddress.ts';
import { partQuoted } from '../../../server/shared/rules/quotedMail.ts';
import type { Recipient } from './recipients.ts';

/** What has become of a draft that was sent. */
export type Standing = Pick<MailDraft, 'outboxStatus' | 'outboxError'>;

/** A draft in the composer; it has no id until it is saved for the first time. */
export type ComposedDraft = Pick<MailDraft, 'accountId' | 'mode' | 'subject' | 'text' | 'html'> &
  Pick<MailDraftInput, 'key'> &
  Partial<
    Pick<MailDraft, 'id' | 'messageId' | 'threadId' | 'createdBy' | 'updatedAt' | 'forwarded'> & Standing
  > & {
    /** What a forwarded mail says in the text, below what is typed. */
    quoted?: string;
    to: Recipient[];
    cc: Recipient[];
    bcc: Recipient[];
    attachments: DraftAttachment[];
  };

export function newDraft(accountId: string): ComposedDraft {
  return {
    key: crypto.randomUUID(),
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

/** A draft as the editor can hold it: a forwarded mail with HTML stays beside what is typed. */
export function composed(draft: MailDraft): ComposedDraft {
  if (!draft.forwarded) return draft;
  const { typed: text, quoted } = partQuoted(draft.text);
  return { ...draft, text, quoted };
}

/** As long as nobody knows what becomes of its mail, the backend changes nothing of a draft. */
export const isOnItsWay = ({ outboxStatus }: Standing): boolean =>
  outboxStatus !== undefined && outboxStatus !== 'failed';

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
  const { id, key, accountId, mode, subject, html, attachments, updatedAt: replaces } = draft;
  const text = draft.quoted ? `${draft.text}\n\n${draft.quoted}` : draft.text;
  const forwarded = draft.forwarded === '' ? '' : undefined;
  const valid = (people: Recipient[]) => people.filter(({ address }) => isMailAddress(address));
  const people = { to: valid(draft.to), cc: valid(draft.cc), bcc: valid(draft.bcc) };
  const content = { accountId, mode, ...people, subject, text, html, forwarded, attachments } as const;
  return id ? { id, replaces, ...content } : { key, ...content };
}
