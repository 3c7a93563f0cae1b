/*
 * Writes down what the user does to messages as an operation, marks them locally where that
 * applies, and then tries to carry the operation out over IMAP. The row in mail_operations holds
 * the state: performAction inserts it, and processOperation takes it through 'applying' to 'done',
 * or back to 'queued' or to 'failed'. Because the row is stored before the server is asked, a
 * failed attempt can be repeated from it.
 */
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import type {
  MailActionInput,
  MailActionType,
  MailOperation,
  MailOperationPayload,
} from '../../shared/records/mail.ts';
import { Refusal } from '../../shared/refusal.ts';
import { accountRow } from './accounts/accountRow.ts';
import type { MailDatabase } from './database/index.ts';
import { HopelessAction } from './hopelessAction.ts';
import { isLocalId, newId } from './ids.ts';
import type { MailService } from './types.ts';

const TYPES: MailActionType[] = ['read', 'star', 'move', 'archive', 'delete'];
const MAX_ATTEMPTS = 3;

/** Shows at once what the user has done to messages, and takes it to the server. */
export async function performAction(
  mail: MailService,
  name: string,
  input: MailActionInput,
): Promise<MailOperation> {
  const { store } = mail;
  const type = TYPES.find(known => known === name);
  if (!type) throw new Refusal(400, t('mail.action.unknown'));
  const { accountId, folderId, destinationFolderId } = input;
  accountRow(store, accountId);
  const messageIds = ownMessages(store, accountId, input.messageIds);
  // A client that sends its own id can repeat a request: the stored operation is returned,
  // whatever the new input says, and nothing is done twice.
  const id = isLocalId(input.operationId) ? input.operationId : newId('op');
  const known = findOperation(store, id);
  if (known) return known;

  // A missing value means setting the mark; only an explicit false removes it.
  const value = input.value !== false;
  const payload: MailOperationPayload = { messageIds, folderId, value, destinationFolderId };
  const now = new Date().toISOString();
  // Operation and mark are stored together, so that no mark shows without an operation to take it
  // to the server.
  store.transaction(() => {
    store.run(
      `INSERT INTO mail_operations (id, account_id, type, payload_json, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      id,
      accountId,
      type,
      JSON.stringify(payload),
      now,
      now,
    );
    // The other types leave the message rows as they are at this point.
    if (type === 'read' || type === 'star') mark(store, type, messageIds, value);
  });
  broadcast('mail_thread_updated', { accountId, messageIds });
  return (await processOperation(mail, id))!;
}

function ownMessages(store: MailDatabase, accountId: string, messageIds: unknown): string[] {
  // Repeated ids must go, because the query counts each row once: two of the same would give 1
  // against a length of 2 and be refused.
  const ids = [...new Set(Array.isArray(messageIds) ? messageIds.map(String) : [])];
  if (ids.length === 0) throw new Refusal(400, t('mail.action.chooseMessages'));
  const { count } = store.get<{ count: number }>(
    `SELECT count(*) AS count FROM mail_messages
     WHERE account_id = ? AND id IN (SELECT value FROM json_each(?))`,
    accountId,
    JSON.stringify(ids),
  )!;
  // A smaller count means that some id is unknown or belongs to another account; then the whole
  // action is refused.
  if (count !== ids.length) throw new Refusal(400, t('mail.action.otherAccount'));
  return ids;
}

function mark(store: MailDatabase, type: 'read' | 'star', messageIds: string[], isSet: boolean): void {
  // A column name can't be bound as a parameter; it is one of two fixed words, never input.
  const column = type === 'read' ? 'is_read' : 'is_starred';
  store.run(
    `UPDATE mail_messages SET ${column} = ?, updated_at = ? WHERE id IN (SELECT value FROM json_each(?))`,
    Number(isSet),
    new Date().toISOString(),
    JSON.stringify(messageIds),
  );
}

function findOperation(store: MailDatabase, operationId: string): MailOperation | undefined {
  return store.get<MailOperation>('SELECT * FROM mail_operations WHERE id = ?', operationId);
}

/** Tries once to bring an action to the server; one that fails waits for the next start, three times at most. */
export function processOperation(mail: MailService, operationId: string): Promise<MailOperation | undefined> {
  return mail.operations.run(operationId, async () => {
    const { store, imap } = mail;
    // Read inside the run, so that an operation which an earlier run has finished isn't applied
    // again.
    const queued = findOperation(store, operationId);
    if (!queued || queued.status === 'done') return queued;
    // The attempt is counted and stored before the server is asked, so one that is cut off counts
    // too.
    const operation = { ...queued, attempts: queued.attempts + 1 };
    change(store, operation, 'applying', null);
    try {
      await imap.applyOperation(operation);
      change(store, operation, 'done', null);
    } catch (error) {
      // A HopelessAction fails at once. For other errors, stored attempts of 0 and 1 become 1 and
      // 2 and the operation is queued again; 2 becomes 3 and it has failed.
      const isOver = error instanceof HopelessAction || operation.attempts >= MAX_ATTEMPTS;
      change(store, operation, isOver ? 'failed' : 'queued', t('mail.action.notDone'));
    }
    const settled = findOperation(store, operationId);
    // It went with its account, if that was deleted meanwhile.
    if (settled) broadcast('mail_account_updated', { accountId: settled.account_id });
    return settled;
  });
}

function change(
  store: MailDatabase,
  { id, attempts }: MailOperation,
  status: MailOperation['status'],
  error: string | null,
): void {
  store.run(
    'UPDATE mail_operations SET status = ?, attempts = ?, last_error = ?, updated_at = ? WHERE id = ?',
    status,
    attempts,
    error,
    new Date().toISOString(),
    id,
  );
}
