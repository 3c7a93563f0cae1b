import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import { api } from '../api/index.ts';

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

  return { agents, fetchAll };
});
