import type { MailAddress, MailDraftInput } from '../../../shared/records/mail.ts';
import type { DraftRow, StoredAttachment } from '../database/rows.ts';
import { storedList } from '../storedList.ts';

export const MAX_TEXT_LENGTH = 2 * 1024 * 1024;

/** What a draft says and what it answers. */
export interface DraftContent {
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  subject: string;
  text: string;
  html: string;
  /** The HTML of a forwarded mail, which goes out below the rest. */
  forwarded: string;
  attachments: NonNullable<MailDraftInput['attachments']>;
  inReplyTo: string | null;
  references: string[];
  threadId: string | null;
  /** Names the files of a forwarded mail that don't go with it. */
  leftOut: string;
}

export const EMPTY_CONTENT: DraftContent = {
  to: [],
  cc: [],
  bcc: [],
  subject: '',
  text: '',
  html: '',
  forwarded: '',
  attachments: [],
  inReplyTo: null,
  references: [],
  threadId: null,
  leftOut: '',
};

export function contentOf(row: DraftRow): DraftContent {
  return {
    to: storedList(row.to_json),
    cc: storedList(row.cc_json),
    bcc: storedList(row.bcc_json),
    subject: row.subject,
    text: row.text_body,
    html: row.html_body,
    forwarded: row.forwarded_html,
    attachments: storedList<StoredAttachment>(row.attachments_json),
    inReplyTo: row.in_reply_to,
    references: storedList(row.references_json),
    threadId: row.thread_id,
    leftOut: '',
  };
}
