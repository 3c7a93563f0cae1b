import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { ChatAgent, ChatEvents } from '../../../server/shared/records/chat.ts';
import { bareAgentId } from '../agentId.ts';
import { api } from '../api/index.ts';
import { sseBus } from '../liveEvents.ts';

/** The agents of all connected runtimes, as every screen offers them. */
export const useBoardStore = defineStore('board', () => {
  const agents = ref<ChatAgent[]>([]);

  /** A failed read keeps the old list. */
  async function fetchAll(): Promise<void> {
    try {
      agents.value = (await api.getAgents()).agents ?? [];
    } catch (error) {
      console.error('[BoardStore] fetchAll error:', error);
    }
  }

  let release = () => {};

  function connectSSE(): void {
    release();
    release = sseBus.follow({
      agent_status: setStatus,
      agent_created: fetchAll,
      agent_updated: fetchAll,
      agent_deleted: (deleted: { id: string; pureId: string }) => {
        agents.value = agents.value.filter(
          ({ id }) => id !== deleted.id && bareAgentId(id) !== deleted.pureId,
        );
      },
      adapter_connected: fetchAll,
      adapter_disconnected: fetchAll,
    });
  }

  /** The event may name the agent without its adapter. An agent that compacts its context is at work. */
  function setStatus({ agentId, status }: ChatEvents['agent_status']): void {
    const agent = agents.value.find(({ id }) => id === agentId || id.endsWith(`:${agentId}`));
    if (agent) agent.status = status.startsWith('compacting') ? 'busy' : status;
  }

  const cleanup = () => release();

  return { agents, fetchAll, connectSSE, cleanup };
});
