/*
 * Checks that the reply of a task is stored only after the handler registered for its id has
 * answered, and what each kind of answer leads to. The tests share one database and keep apart by
 * their task ids.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { initDb } from '../../models/db.ts';
import { findLatestByTaskId } from '../../models/messageLog.ts';
import type { TerminalType } from '../../shared/records/chat.ts';
import { settleEnd } from './intake.ts';
import { type EndHandler, onTaskEnd, type TaskEnd } from './taskEnds.ts';

beforeAll(() => initDb());

const end = (taskId: string, type: TerminalType = 'complete') =>
  settleEnd({ taskId, agentId: 'ann', type, data: { response: 'Said', message: 'Said' } } as TaskEnd);
const stored = (taskId: string) => findLatestByTaskId(taskId)?.content ?? null;

test('stores the reply once the one who started the task has dealt with its end', async () => {
  // Resolved by hand, so that the test can look at the store while the handler is still busy.
  const dealing = Promise.withResolvers<'store reply'>();
  const handler = vi.fn<EndHandler>(() => dealing.promise);
  const release = onTaskEnd('step', handler);
  const settled = end('step');
  // Nobody handles this task, so it is stored although the other is held up.
  await end('another');
  expect([stored('step'), stored('another')]).toEqual([null, 'Said']);
  expect(handler.mock.calls).toMatchObject([[{ taskId: 'step', type: 'complete' }]]);

  dealing.resolve('store reply');
  await settled;
  expect(stored('step')).toBe('Said');
  release();
  // After the release the handler isn't asked any more, and its count stays at one.
  await end('step', 'error');
  expect(handler).toHaveBeenCalledOnce();
});

test('leaves out a reply that does not belong into the chat, and loses none to a failure', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  onTaskEnd('failed', async () => 'drop reply');
  onTaskEnd('broken', () => Promise.reject(new Error('no engine')));
  await Promise.all([end('failed', 'error'), end('broken')]);
  // Only an explicit 'drop reply' keeps a reply out; a handler that rejects counts as consent.
  expect([stored('failed'), stored('broken')]).toEqual([null, 'Said']);
});
