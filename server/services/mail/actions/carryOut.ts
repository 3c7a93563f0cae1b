import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import type {
  MailActionType,
  MailOperation,
  MailOperationPayload,
  MailPlace,
} from '../../../shared/records/mail.ts';
import type { MailDatabase } from '../database/index.ts';
import type { MailService } from '../types.ts';
import { beginTransfer, takeBack } from './effects.ts';
import { HopelessAction, RefusedAction } from './failures.ts';

/** How often a server that can be reached may refuse. */
const MAX_ATTEMPTS = 3;

export function findOperation(store: MailDatabase, operationId: string): MailOperation | undefined {
  return store.get<MailOperation>('SELECT * FROM mail_operations WHERE id = ?', operationId);
}

/** Whether the server has done something, has nothing to do, or can't be reached, so that the action waits. */
type Outcome = 'done' | 'nothing' | 'away';

/** Tries to bring an action to the server, after those that the user did before it. */
export function carryOut(
  mail: MailService,
  { id, account_id: accountId, attempts }: MailOperation,
): Promise<Outcome> {
  return mail.operations.run(accountId, async () => {
    const { store, imap } = mail;
    const queued = findOperation(store, id);
    // Others may have seen to it meanwhile.
    if (queued?.status !== 'queued' || queued.attempts !== attempts) return 'nothing';
    const payload = withoutOutdated(store, queued);
    if (payload.messageIds.length === 0) {
      change(store, queued, 'done', null);
      return 'nothing';
    }
    let operation = { ...queued, attempts: queued.attempts + 1, payload_json: JSON.stringify(payload) };
    change(store, operation, 'applying', null);
    try {
      operation = { ...operation, payload_json: JSON.stringify(completed(store, queued, payload)) };
      await imap.applyOperation(operation);
      change(store, operation, 'done', null);
      return 'done';
    } catch (error) {
      settleFailure(store, operation, error);
      return error instanceof HopelessAction || error instanceof RefusedAction ? 'nothing' : 'away';
    } finally {
      broadcast('mail_account_updated', { accountId });
    }
  });
}

/** Older versions did not write down which copies are meant. What they may have thrown away isn't destroyed. */
function completed(
  store: MailDatabase,
  { type, account_id: accountId, attempts }: MailOperation,
  payload: MailOperationPayload,
): MailOperationPayload {
  if (type === 'read' || type === 'star' || payload.moves) return payload;
  const transfer = beginTransfer(store, type, { ...payload, accountId });
  return { ...payload, ...transfer, ...(attempts > 0 && { destroys: [] }) };
}

function settleFailure(store: MailDatabase, operation: MailOperation, error: unknown): void {
  const isRefused = error instanceof RefusedAction && operation.attempts >= MAX_ATTEMPTS;
  if (!(error instanceof HopelessAction) && !isRefused) {
    putOff(store, operation);
    return;
  }
  store.transaction(() => {
    change(store, operation, 'failed', isRefused ? t('mail.action.refused') : error.message);
    // What the user has done since stays.
    takeBack(store, operation.type, withoutOutdated(store, operation));
  });
}

/** Leaves an action until the account is in step again. */
export function putOff(store: MailDatabase, operation: MailOperation): MailOperation {
  if (operation.status !== 'failed') change(store, operation, 'queued', t('mail.action.notDone'));
  return findOperation(store, operation.id) ?? operation;
}

/** Of several actions of one kind on a message, only the newest counts. */
const KINDS: Record<MailActionType, MailActionType[]> = {
  read: ['read'],
  star: ['star'],
  move: ['move', 'archive', 'delete'],
  archive: ['move', 'archive', 'delete'],
  delete: ['move', 'archive', 'delete'],
};

/** The user has done something newer to these messages: what didn't work before no longer matters. */
export function forgetFailures(store: MailDatabase, type: MailActionType, messageIds: string[]): void {
  store.run(
    `UPDATE mail_operations SET last_error = NULL
     WHERE status = 'failed' AND last_error IS NOT NULL AND type IN (SELECT value FROM json_each(?)) AND EXISTS (
       SELECT 1 FROM json_each(payload_json, '$.messageIds')
       WHERE value IN (SELECT value FROM json_each(?)))`,
    JSON.stringify(KINDS[type]),
    JSON.stringify(messageIds),
  );
}

function withoutOutdated(store: MailDatabase, operation: MailOperation): MailOperationPayload {
  const payload: MailOperationPayload = JSON.parse(operation.payload_json);
  const newer = store.all<{ id: string }>(
    `SELECT value AS id FROM mail_operations o, json_each(o.payload_json, '$.messageIds')
     WHERE o.account_id = ? AND o.status <> 'failed' AND o.type IN (SELECT value FROM json_each(?))
       AND o.rowid > (SELECT rowid FROM mail_operations WHERE id = ?)`,
    operation.account_id,
    JSON.stringify(KINDS[operation.type]),
    operation.id,
  );
  const outdated = new Set(newer.map(({ id }) => id));
  const keep = (places?: MailPlace[]) => places?.filter(([messageId]) => !outdated.has(messageId));
  return {
    ...payload,
    messageIds: payload.messageIds.filter(id => !outdated.has(id)),
    moves: keep(payload.moves),
    destroys: keep(payload.destroys),
  };
}

function change(
  store: MailDatabase,
  { id, attempts }: MailOperation,
  status: MailOperation['status'],
  error: string | null,
): void {
  store.update('mail_operations', id, {
    status,
    attempts,
    last_error: error,
    updated_at: new Date().toISOString(),
  });
}
