import { randomUUID } from 'node:crypto';
import { broadcast } from '../events/sse.ts';
import { queryGet } from './db.ts';
import { addMessage } from './messageLog.ts';

/** Leaves a notice among the user's system notifications; from an agent, when one is named. */
export function notifyUser(type: 'hook_notice' | 'agent_notice', content: string, agentId?: string): void {
  const timestamp = new Date().toISOString();
  const notice = { id: randomUUID(), type, from: 'system', to: 'dashboard', content, timestamp };
  addMessage(notice);
  broadcast('agent_message', { ...notice, ...(agentId && { agentId }) });
}

/** The same unless the user has had this notice; answers whether it is new. */
export function notifyOnce(
  id: string,
  content: string,
  type: 'hook_notice' | 'agent_notice' = 'hook_notice',
): boolean {
  if (queryGet('SELECT 1 FROM message_log WHERE id = ?', [id])) return false;
  const timestamp = new Date().toISOString();
  const notice = { id, type, from: 'system', to: 'dashboard', content, timestamp };
  addMessage(notice);
  broadcast('agent_message', notice);
  return true;
}
