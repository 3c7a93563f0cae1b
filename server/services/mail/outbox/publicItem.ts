/*
 * Turns a row of the outbox into the record that callers outside get, by plain renaming apart from
 * the recipients.
 */
import type { MailOutboxItem } from '../../../shared/records/mail.ts';
import type { OutboxRow } from '../database/rows.ts';
import type { Envelope } from './smtp.ts';

/**
 * The recipients come from the envelope and so include those in Bcc; an envelope without `to`
 * gives an empty list.
 */
export function publicItem(row: OutboxRow): MailOutboxItem {
  return {
    id: row.id,
    draftId: row.draft_key ?? row.draft_id,
    accountId: row.account_id,
    messageId: row.rfc_message_id,
    subject: row.subject,
    recipients: (JSON.parse(row.envelope_json) as Partial<Envelope>).to ?? [],
    status: row.status,
    providerId: row.provider_id,
    error: row.error,
    attempts: row.attempts,
    sentAppendStatus: row.sent_append_status,
    sentAppendError: row.sent_append_error,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    sentAt: row.sent_at,
  };
}
