import type { ImapFlow } from 'imapflow';
import { t } from '../../../i18n/index.ts';
import type { MailOperation, MailOperationPayload } from '../../../shared/records/mail.ts';
import { HopelessAction, RefusedAction } from '../actions/failures.ts';
import type { MailDatabase } from '../database/index.ts';
import type { Connections } from './connections.ts';
import { planSteps, type Step } from './steps.ts';

interface ActionContext {
  store: MailDatabase;
  connections: Connections;
  sync: (accountId: string) => Promise<unknown>;
}

/** Does on the server what the user has done here. */
export async function applyOnServer(context: ActionContext, operation: MailOperation): Promise<void> {
  const payload: MailOperationPayload = JSON.parse(operation.payload_json);
  if (!payload.messageIds?.length) throw new HopelessAction(t('mail.action.noMessages'));
  try {
    await carryOut(context, operation, payload);
  } catch (error) {
    if (!(error instanceof RefusedAction)) throw error;
    // A folder may have been renamed, or numbered anew, since it was last looked at.
    await context.sync(operation.account_id);
    await carryOut(context, operation, payload);
  }
}

async function carryOut(
  { store, connections }: ActionContext,
  { account_id: accountId, type }: MailOperation,
  payload: MailOperationPayload,
): Promise<void> {
  const steps = planSteps(store, accountId, type, payload);
  if (steps.length === 0) return;
  await connections.use(accountId, async client => {
    for (const step of steps) await takeStep(client, step);
  });
}

async function takeStep(client: ImapFlow, step: Step): Promise<void> {
  const { folder, uids } = step;
  const lock = await client.getMailboxLock(folder.path).catch(error => {
    throw error.responseStatus === 'NO' ? new RefusedAction('There is no such folder') : error;
  });
  try {
    // UIDs of another numbering stand for other messages.
    if (!client.mailbox || String(client.mailbox.uidValidity) !== folder.uid_validity) {
      throw new RefusedAction('The folder was numbered anew');
    }
    switch (step.do) {
      case 'mark':
        return await mark(client, uids, step.flag, step.isSet);
      case 'move':
        return await move(client, uids, step.destination);
      case 'destroy':
        return await destroy(client, uids);
    }
  } finally {
    lock.release();
  }
}

async function mark(client: ImapFlow, uids: number[], flag: string, isSet: boolean): Promise<void> {
  const change = isSet ? client.messageFlagsAdd : client.messageFlagsRemove;
  insist(client, await change.call(client, uids, [flag], { uid: true }));
}

/** Without a command to move, a message is copied, and removed only once the copy is there. */
async function move(client: ImapFlow, uids: number[], destination: string): Promise<void> {
  if (client.capabilities.has('MOVE')) {
    insist(client, await client.messageMove(uids, destination, { uid: true }));
  } else {
    insist(client, await client.messageCopy(uids, destination, { uid: true }));
    await destroy(client, uids);
  }
}

/**
 * Removes messages for good. Some servers can only remove everything that is marked as deleted: other messages lose
 * that mark meanwhile.
 */
async function destroy(client: ImapFlow, uids: number[]): Promise<void> {
  const others = client.capabilities.has('UIDPLUS') ? [] : await otherDeleted(client, uids);
  if (others.length > 0) await mark(client, others, '\\Deleted', false);
  try {
    insist(client, await client.messageDelete(uids, { uid: true }));
  } finally {
    if (others.length > 0) await mark(client, others, '\\Deleted', true);
  }
}

async function otherDeleted(client: ImapFlow, uids: number[]): Promise<number[]> {
  const deleted = await client.search({ deleted: true }, { uid: true });
  insist(client, deleted);
  return (deleted as number[]).filter(uid => !uids.includes(uid));
}

/** The library answers a refusal, and a lost connection, with `false`. */
function insist(client: ImapFlow, result: unknown): void {
  if (result) return;
  throw client.usable ? new RefusedAction('The server did not do it') : new Error('The connection was lost');
}
