import { setTimeout as sleep } from 'node:timers/promises';
import { addListener } from '../../events/sse.ts';
import { forgetConversation } from '../../runtime/conversation/index.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { deletedAgentIds } from '../../storage/personas/index.ts';
import { isForNobody, noteCreated, noteDeleted } from './deletions.ts';
import { cancelAgent, isAgentBusy } from './queue.ts';

const CANCEL_MS = 100;

/**
 * Ends the work of an agent with the agent, and what it remembers goes too, also where an earlier end of the backend has
 * left some of it. Answers what ends this.
 */
export function endDeletedAgents(): () => void {
  for (const id of deletedAgentIds()) void forget(id, () => true);
  return addListener((event, data) => {
    if (event === 'agent_created') noteCreated((data as LiveEvents['agent_created']).id);
    if (event !== 'agent_deleted') return;
    const { pureId } = data as LiveEvents['agent_deleted'];
    noteDeleted(pureId);
    cancelAgent(pureId);
    void forget(pureId, isForNobody);
  });
}

/** What a turn has said until it was cancelled is still written down. */
async function forget(agentId: string, isGone: (id: string) => boolean): Promise<void> {
  try {
    while (isAgentBusy(agentId)) await sleep(CANCEL_MS);
    if (isGone(agentId)) await forgetConversation(agentId);
  } catch (error) {
    console.warn(`[Memory] What ${agentId} remembers goes at the next start:`, (error as Error).message);
  }
}
