import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { ChatAgent, ChatEvents } from '../../../server/shared/records/chat.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { api } from '../api/index.ts';
import { sseBus } from '../liveEvents.ts';

/** The agents of all connected runtimes, as every screen offers them. */
export const useBoardStore = defineStore('board', () => {
  const agents = ref<ChatAgent[]>([]);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  /** Why the list could not be read; empty when it could. */
  const failure = ref('');
  /** A job that another screen wants to be shown; the board takes it and empties it. */
  const pendingJobNavigation = ref<{ jobId: string; view: 'history' } | null>(null);
  let reading = Promise.resolve();

  /** A failed read keeps the old list. */
  function fetchAll(): Promise<void> {
    const read = async () => {
      try {
        agents.value = (await api.getAgents()).agents ?? [];
        isRead.value = true;
        failure.value = '';
      } catch (error) {
        console.error('[BoardStore] fetchAll error:', error);
        failure.value = (error as Error).message;
      }
    };
    reading = read();
    return reading;
  }

  let release = () => {};

  function connectSSE(): void {
    release();
    release = sseBus.follow({
      agent_created: fetchAll,
      agent_updated: fetchAll,
      adapter_connected: fetchAll,
      adapter_disconnected: fetchAll,
      agent_deleted: ({ id, pureId }: { id: string; pureId: string }) => {
        agents.value = agents.value.filter(agent => agent.id !== id && !isSameAgent(agent.id, pureId));
      },
      agent_status: async ({ agentId, status }: ChatEvents['agent_status']) => {
        // An answer that is on its way may be older than this event.
        await reading;
        const agent = agents.value.find(({ id }) => isSameAgent(id, agentId));
        if (!agent) return;
        agent.status = status.startsWith('compacting') ? 'busy' : status;
        agent.connected = true;
      },
    });
  }

  const cleanupSSE = () => release();

  return { agents, isRead, failure, pendingJobNavigation, fetchAll, connectSSE, cleanupSSE };
});
