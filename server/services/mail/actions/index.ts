import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import type {
  MailActionInput,
  MailActionType,
  MailOperation,
  MailOperationPayload,
} from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { unlessAborted } from '../../../shared/unlessAborted.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { MailDatabase } from '../database/index.ts';
import { isLocalId, newId } from '../ids.ts';
import type { MailService } from '../types.ts';
import { carryOut, findOperation, forgetFailures, putOff } from './carryOut.ts';
import { beginTransfer, showMark } from './effects.ts';
import { HopelessAction } from './failures.ts';

export { recoverActions, resumeActions } from './resume.ts';

const TYPES: MailActionType[] = ['read', 'star', 'move', 'archive', 'delete'];
/** How long the user waits for a slow server. The action goes on. */
const ANSWER_MS = 10_000;

/** Shows at once what the user has done to messages, and takes it to the server. */
export async function performAction(
  mail: MailService,
  name: string,
  input: MailActionInput,
): Promise<MailOperation> {
  const { store, imap } = mail;
  const type = TYPES.find(known => known === name);
  if (!type) throw new Refusal(400, t('mail.action.unknown'));
  const { accountId } = input;
  const { enabled, sync_status: state } = accountRow(store, accountId);
  const messageIds = ownMessages(store, accountId, input.messageIds);
  const id = isLocalId(input.operationId) ? input.operationId : newId('op');
  const known = findOperation(store, id);
  if (known) return known;

  const operation = store.transaction(() => begin(store, id, type, { ...input, messageIds }));
  broadcast('mail_thread_updated', { accountId, messageIds });
  // The watcher tries again in its own time: each further login with a wrong password could lock the account.
  if (enabled === 1 && state === 'error') return putOff(store, operation);
  const work = carryOut(mail, operation).then(async outcome => {
    if (outcome === 'done') await imap.syncAccount(accountId);
  });
  // What becomes of it is stored with it; whether the account can be read again is the account's affair.
  await unlessAborted(work, AbortSignal.timeout(ANSWER_MS)).catch(() => {});
  return findOperation(store, id) ?? operation;
}

/** Stores an action together with what it changes here. */
function begin(
  store: MailDatabase,
  id: string,
  type: MailActionType,
  { accountId, messageIds, folderId, destinationFolderId, value: wanted }: MailActionInput,
): MailOperation {
  const value = wanted !== false;
  let payload: MailOperationPayload = { messageIds, folderId, value, destinationFolderId };
  let reason: string | null = null;
  if (type === 'read' || type === 'star') showMark(store, type, messageIds, value);
  else {
    try {
      payload = { ...payload, ...beginTransfer(store, type, { ...payload, accountId }) };
    } catch (error) {
      if (!(error instanceof HopelessAction)) throw error;
      reason = error.message;
    }
  }
  forgetFailures(store, type, messageIds);
  const now = new Date().toISOString();
  store.insert('mail_operations', {
    id,
    account_id: accountId,
    type,
    payload_json: JSON.stringify(payload),
    status: reason ? 'failed' : 'queued',
    last_error: reason,
    created_at: now,
    updated_at: now,
  });
  return findOperation(store, id)!;
}

function ownMessages(store: MailDatabase, accountId: string, messageIds: unknown): string[] {
  const ids = [...new Set(Array.isArray(messageIds) ? messageIds.map(String) : [])];
  if (ids.length === 0) throw new Refusal(400, t('mail.action.chooseMessages'));
  const { count } = store.get<{ count: number }>(
    `SELECT count(*) AS count FROM mail_messages
     WHERE account_id = ? AND id IN (SELECT value FROM json_each(?))`,
    accountId,
    JSON.stringify(ids),
  )!;
  if (count !== ids.length) throw new Refusal(400, t('mail.action.otherAccount'));
  return ids;
}
