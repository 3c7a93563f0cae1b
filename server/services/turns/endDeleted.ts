import { addListener } from '../../events/sse.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { noteCreated, noteDeleted } from './deletions.ts';
import { cancelAgent } from './queue.ts';

/** Ends the work of an agent with the agent. Answers what ends this. */
export function endDeletedAgents(): () => void {
  return addListener((event, data) => {
    if (event === 'agent_created') noteCreated((data as LiveEvents['agent_created']).id);
    if (event !== 'agent_deleted') return;
    const { pureId } = data as LiveEvents['agent_deleted'];
    noteDeleted(pureId);
    cancelAgent(pureId);
  });
}
