import type { MailDatabase } from '../database/index.ts';
import type { MessageRow } from '../database/rows.ts';

/** A message of an account by its local id, or by its Message-ID, under which agents know it as well. */
export const findMessage = (store: MailDatabase, accountId: string, id: string): MessageRow | undefined =>
  store.get<MessageRow>('SELECT * FROM mail_messages WHERE id = ? AND account_id = ?', id, accountId) ??
  store.get<MessageRow>(
    `SELECT * FROM mail_messages WHERE rfc_message_id = ? AND account_id = ?
     ORDER BY is_deleted, message_date DESC LIMIT 1`,
    id,
    accountId,
  );
