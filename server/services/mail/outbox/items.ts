/*
 * Reads and writes the rows of the outbox and of its attempts, and tells listeners what has
 * changed. `addItem` and `refillItem` announce by themselves, while after `changeItem` the caller
 * does it, so that it can pick the moment. None of these functions opens a transaction; callers
 * that need several writes to hold together wrap them in one.
 */
import { randomUUID } from 'node:crypto';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { currentTrail } from '../../../shared/triggerTrail.ts';
import type { MailDatabase } from '../database/index.ts';
import type { OutboxRow } from '../database/rows.ts';
import { newId } from '../ids.ts';

/** All but the message itself, which may be large. */
export const OUTBOX_COLUMNS = `id, draft_id, draft_key, account_id, rfc_message_id, subject, envelope_json, status,
  provider_id, error, attempts, sent_append_status, sent_append_error, created_at, updated_at, sent_at`;

/**
 * The columns that identify an item can't be changed, and `changeItem` sets `updated_at` itself.
 */
type Changes = Partial<Omit<OutboxRow, 'id' | 'account_id' | 'rfc_message_id' | 'updated_at'>>;

/** What an item of the outbox is made of. */
export interface Content {
  draft_id: string;
  draft_key: string;
  /**
   * Compared with the draft's `updated_at` after sending, to tell whether the draft has changed
   * since.
   */
  draft_version?: string;
  subject: string;
  raw_mime: Buffer;
  envelope_json: string;
}

/**
 * Throws a 404 for an unknown id, so callers needn't check. The row lacks `raw_mime`.
 */
export function findItem(store: MailDatabase, outboxId: string): OutboxRow {
  const item = store.get<OutboxRow>(`SELECT ${OUTBOX_COLUMNS} FROM mail_outbox WHERE id = ?`, outboxId);
  if (!item) throw new Refusal(404, t('mail.outbox.notFound'));
  return item;
}

export function addItem(
  store: MailDatabase,
  accountId: string,
  rfcMessageId: string,
  content: Content,
): OutboxRow {
  // The item is read back after the insert because the table fills in what isn't given here, such
  // as the status `queued`.
  const now = new Date().toISOString();
  const id = newId('out');
  store.insert('mail_outbox', {
    id,
    account_id: accountId,
    rfc_message_id: rfcMessageId,
    ...content,
    triggers_json: JSON.stringify(currentTrail().triggers),
    created_at: now,
    updated_at: now,
  });
  return announce(findItem(store, id));
}

/** Puts new content into an item whose last attempt has failed; its id and Message-ID stay. */
export function refillItem(store: MailDatabase, outboxId: string, content: Content): OutboxRow {
  // Checking for `failed` within the UPDATE leaves no gap in which the item could start being
  // sent. `attempts` isn't reset, so counting goes on.
  const { changes } = store.run(
    `UPDATE mail_outbox SET draft_id = ?, draft_key = ?, draft_version = ?, subject = ?, raw_mime = ?, envelope_json = ?,
       status = 'queued', provider_id = NULL, error = NULL, sent_at = NULL, sent_append_status = 'pending',
       updated_at = ? WHERE id = ? AND status = 'failed'`,
    content.draft_id,
    content.draft_key,
    content.draft_version ?? null,
    content.subject,
    content.raw_mime,
    content.envelope_json,
    new Date().toISOString(),
    outboxId,
  );
  // Also the answer when no item has this id.
  if (changes === 0) throw new Refusal(400, t('mail.outbox.changed'));
  return announce(findItem(store, outboxId));
}

/** Changes an item; what became of one whose account was deleted interests nobody. */
export function changeItem(store: MailDatabase, item: OutboxRow, changes: Changes): OutboxRow {
  // The answer is the given row with the changes laid over it, not read again: a stale `item`
  // gives stale values in the other columns.
  const columns = { ...changes, updated_at: new Date().toISOString() };
  store.update('mail_outbox', item.id, columns);
  return { ...item, ...columns };
}

/**
 * Answers the item itself, so that it can wrap a return value. `withCopy` adds the state of the
 * Sent copy, for when that is what has changed.
 */
export function announce(item: OutboxRow, withCopy = false): OutboxRow {
  broadcast('mail_outbox_updated', {
    accountId: item.account_id,
    outboxId: item.id,
    status: item.status,
    ...(withCopy && { sentAppendStatus: item.sent_append_status }),
  });
  return item;
}

/** Writes down that an attempt begins; answers its id. */
export function addAttempt(store: MailDatabase, { id, attempts }: OutboxRow): string {
  // `attempts` must already count this attempt.
  const attemptId = randomUUID();
  store.insert('mail_send_attempts', {
    id: attemptId,
    outbox_id: id,
    attempt: attempts,
    stage: 'smtp',
    status: 'started',
    created_at: new Date().toISOString(),
  });
  return attemptId;
}

/**
 * Turns the `started` row into its outcome; `error` is null for an accepted mail.
 */
export function endAttempt(
  store: MailDatabase,
  attemptId: string,
  status: 'accepted' | 'failed' | 'uncertain',
  error: string | null,
): void {
  store.update('mail_send_attempts', attemptId, { status, error });
}
