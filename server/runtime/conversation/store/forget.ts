import { setImmediate } from 'node:timers/promises';
import { queryRun } from '../../../models/db.ts';

/** Events that are deleted before others have their turn. */
const PORTION = 500;

/** Deletes all that an agent remembers of its chats. */
export async function forgetConversation(agentId: string): Promise<void> {
  const deletePortion = () =>
    queryRun(
      `DELETE FROM runtime_context_events WHERE rowid IN
        (SELECT rowid FROM runtime_context_events WHERE agent_id = ? LIMIT ${PORTION})`,
      [agentId],
    );
  while (deletePortion().changes === PORTION) await setImmediate();
  queryRun('DELETE FROM runtime_context_segments WHERE agent_id = ?', [agentId]);
  queryRun('DELETE FROM runtime_context_state WHERE agent_id = ?', [agentId]);
}
