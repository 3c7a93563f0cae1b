import { randomUUID } from 'node:crypto';
import { broadcastToUser } from '../events/sse.ts';
import { queryGet } from './db.ts';
import { addMessage } from './messageLog.ts';

type NoticeType = 'hook_notice' | 'agent_notice';

/** Leaves a notice among the user's system notifications; from an agent, when one is named. */
export function notifyUser(
  type: NoticeType,
  content: string,
  agentId?: string,
  id: string = randomUUID(),
): void {
  const timestamp = new Date().toISOString();
  const notice = { id, type, from: 'system', to: 'dashboard', content, timestamp };
  addMessage(notice);
  broadcastToUser('agent_message', { ...notice, ...(agentId && { agentId }) });
}

/** The same unless the user has had the notice with this id; answers whether it is new. */
export function notifyOnce(id: string, type: NoticeType, content: string): boolean {
  if (queryGet('SELECT 1 FROM message_log WHERE id = ?', [id])) return false;
  notifyUser(type, content, undefined, id);
  return true;
}
