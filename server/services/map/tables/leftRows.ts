import { randomUUID } from 'node:crypto';
import { addListener, broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { endClaims, type LeftRows } from '../../../models/mapTables/claims.ts';
import { addMessage } from '../../../models/messageLog.ts';
import type { LiveProgress } from '../../../shared/records/chat.ts';

/**
 * Tells the user of rows that an agent had taken to work on when its turn failed, until the returned function is called:
 * they look as if somebody worked on them. First come those from before the last end of the backend.
 */
export function watchClaims(): () => void {
  endClaims().forEach(tell);
  return addListener((event, data) => {
    if (event !== 'agent_progress') return;
    const { taskId, type } = data as LiveProgress;
    if (!taskId || !['complete', 'error', 'cancelled'].includes(type)) return;
    const left = endClaims(taskId);
    if (type !== 'complete') left.forEach(tell);
  });
}

/** In the agent's own chat, where its failure stands too. */
function tell({ agentId, tableName, state, count }: LeftRows): void {
  const content = t('map.rowsLeft', { table: tableName, state, count });
  const timestamp = new Date().toISOString();
  const notice = {
    id: randomUUID(),
    type: 'agent_notice',
    from: agentId,
    to: 'dashboard',
    content,
    timestamp,
  };
  addMessage(notice);
  broadcast('agent_message', notice);
}
