import type {
  MailActionInput,
  MailActionType,
  MailOperationPayload,
  MailPlace,
} from '../../../shared/records/mail.ts';
import type { MailDatabase } from '../database/index.ts';
import type { FolderRow } from '../database/rows.ts';
import { markMessage, marksOf } from '../imap/messages.ts';
import { planTransfer, type StoredPlace, type TransferType } from '../imap/transfer.ts';
import { storedList } from '../storedList.ts';

/** Marks messages as the user wants them, before the server knows. */
export function showMark(
  store: MailDatabase,
  type: 'read' | 'star',
  messageIds: string[],
  isSet: boolean,
): void {
  const column = type === 'read' ? 'is_read' : 'is_starred';
  store.run(
    `UPDATE mail_messages SET ${column} = ?, updated_at = ? WHERE id IN (SELECT value FROM json_each(?))`,
    Number(isSet),
    new Date().toISOString(),
    JSON.stringify(messageIds),
  );
}

/** Decides what moving, archiving or deleting means for each copy, and shows it. */
export function beginTransfer(
  store: MailDatabase,
  type: TransferType,
  action: MailActionInput,
): Pick<MailOperationPayload, 'moves' | 'destroys'> {
  const places = store.all<StoredPlace>(
    `SELECT message_id, folder_id, moved_to FROM mail_message_folders
     WHERE message_id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
    JSON.stringify(action.messageIds),
  );
  const sql = 'SELECT * FROM mail_folders WHERE account_id = ? ORDER BY rowid';
  const folders = store.all<FolderRow>(sql, action.accountId);
  const { destination, moves, destroys } = planTransfer({ ...action, type }, places, folders);
  if (destination) showMoved(store, moves, destination.id);
  return { moves, destroys };
}

/** Shows copies where the user has put them, or, without a destination, where the server has them. */
function showMoved(store: MailDatabase, places: MailPlace[], destinationId: string | null): void {
  store.run(
    `UPDATE mail_message_folders SET moved_to = nullif(?, folder_id)
     WHERE (message_id, folder_id) IN (SELECT value ->> 0, value ->> 1 FROM json_each(?))`,
    destinationId,
    JSON.stringify(places),
  );
}

/** Shows messages as the server has them, after it could not do what the user wanted. */
export function takeBack(
  store: MailDatabase,
  type: MailActionType,
  { messageIds, moves = [] }: MailOperationPayload,
): void {
  if (type !== 'read' && type !== 'star') {
    showMoved(store, moves, null);
    return;
  }
  const copies = store.all<{ id: string; flags: string }>(
    `SELECT mf.message_id AS id, mf.flags_json AS flags FROM mail_message_folders mf
     JOIN mail_folders f ON f.id = mf.folder_id
     WHERE f.special_use IS NOT '\\All' AND mf.message_id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(messageIds),
  );
  for (const { id, flags } of copies) markMessage(store, id, marksOf(storedList(flags)));
}
