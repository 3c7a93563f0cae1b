import { afterEach, beforeEach, expect, test } from 'vitest';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import { Lines } from '../../../shared/lines.ts';
import type { MailActionInput, MailOperation } from '../../../shared/records/mail.ts';
import type { MailService } from '../types.ts';
import { performAction } from './index.ts';

let base: ReturnType<typeof openMailBase>;
let mail: MailService;
let applied: MailOperation[];

beforeEach(() => {
  base = openMailBase();
  applied = [];
  const applyOperation = async (operation: MailOperation) => void applied.push(operation);
  const imap = { applyOperation, syncAccount: async () => {} };
  mail = { ...base, imap, operations: new Lines() } as unknown as MailService;
  for (const id of ['mail-1', 'mail-2']) {
    addMailAccount(base, { id, email: id });
    base.store.run(
      `INSERT INTO mail_messages (id, account_id, message_key, message_date, created_at, updated_at)
       VALUES (?, ?, 'k', 't', 't', 't')`,
      `msg-of-${id}`,
      id,
    );
  }
});
afterEach(() => base.close());

/**
 * Whatever is in more replaces the defaults, so a test names only what differs.
 */
const act = (type: string, more: Partial<MailActionInput> = {}) =>
  performAction(mail, type, { accountId: 'mail-1', messageIds: ['msg-of-mail-1'], ...more });
const marks = () =>
  base.store.get("SELECT is_read, is_starred FROM mail_messages WHERE account_id = 'mail-1'");

test('shows an action at once and does it once', async () => {
  const operation = await act('read', {
    operationId: 'op-1',
    messageIds: ['msg-of-mail-1', 'msg-of-mail-1'],
  });
  expect(operation).toMatchObject({
    id: 'op-1',
    account_id: 'mail-1',
    type: 'read',
    status: 'done',
    attempts: 1,
  });
  // The repeated id is there once. The folders were not given, and JSON.stringify drops undefined
  // fields.
  expect(JSON.parse(operation.payload_json)).toEqual({ messageIds: ['msg-of-mail-1'], value: true });
  expect(marks()).toEqual({ is_read: 1, is_starred: 0 });
  await act('star');
  await act('read', { value: false });
  // Removing one mark must leave the other: the message is unread again but keeps its star.
  expect(marks()).toEqual({ is_read: 0, is_starred: 1 });
  // The id decides, not the type: a delete under a used id returns the earlier read unchanged.
  expect(await act('delete', { operationId: 'op-1' })).toEqual(operation);
  // Four calls, but the repeated 'op-1' never got to the server.
  expect(applied).toHaveLength(3);
  expect(base.events('mail_thread_updated')[0]).toEqual({
    accountId: 'mail-1',
    messageIds: ['msg-of-mail-1'],
  });
});

test.each([
  ['burn', {}, 'can’t be done'],
  ['read', { messageIds: [] }, 'Choose a message'],
  ['read', { messageIds: ['msg-of-mail-2'] }, 'another account'],
  ['read', { accountId: 'none' }, 'does not exist'],
])('refuses %s %j', async (type, input, reason) => {
  await expect(act(type, input)).rejects.toThrow(reason);
  // A refusal has to come before the server is asked.
  expect(applied).toEqual([]);
});
