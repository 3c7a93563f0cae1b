import { randomUUID } from 'node:crypto';
import { addListener, broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { endClaims, type LeftRows } from '../../../models/mapTables/claims.ts';
import { describeChange } from '../../../models/mapTables/describeChange.ts';
import { addMessage } from '../../../models/messageLog.ts';
import type { LiveProgress } from '../../../shared/records/chat.ts';
import { wakeAgain } from '../../hooks/index.ts';

/**
 * Sees to rows that agents had taken to work on and have not finished when their turn ends, until the returned function
 * is called. First come those from before the last end of the backend.
 */
export function watchClaims(): () => void {
  endClaims().forEach(tellCutOff);
  return addListener((event, data) => {
    if (event !== 'agent_progress') return;
    const progress = data as LiveProgress;
    if (progress.taskId && endsTurn(progress)) {
      const { taskId, type } = progress;
      const follow = type === 'error' ? tellCutOff : type === 'cancelled' ? tellStopped : goOn;
      endClaims(taskId, type === 'error').forEach(follow);
    }
  });
}

/** What the members of a crew say ends without a word of its own. */
const endsTurn = ({ type, data }: LiveProgress): boolean =>
  ['complete', 'error', 'cancelled'].includes(type) || (type === 'agent_status' && data.status === 'idle');

/** Rows that still wait wake the agent again as long as it gets on with them. One that was moved says where it is. */
function goOn(left: LeftRows): void {
  const { stays, done, hasProgress, agentId, tableId, fieldId, state } = left;
  if (!stays) return;
  if (done === 0) tell(left, 'map.rowsUndone');
  if (!hasProgress) return;
  const values = { [fieldId]: state };
  wakeAgain(agentId, describeChange(tableId, { action: 'row_updated', actor: 'system', values }));
}

const tellCutOff = (left: LeftRows): void => tell(left, 'map.rowsFree');
const tellStopped = (left: LeftRows): void => tell(left, left.stays ? 'map.rowsFree' : 'map.rowsLeft');

/** In the agent's own chat, where its failure stands too. */
function tell({ agentId, tableName, state, count }: LeftRows, text: string): void {
  const content = t(text, { table: tableName, state, count });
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
