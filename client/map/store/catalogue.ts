import { defineStore } from 'pinia';
import { computed } from 'vue';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { api } from '../../shared/api/index.ts';
import { sseBus } from '../../shared/liveEvents.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { loaded } from '../loaded.ts';

/** What can work at a node: mounts name these things, and pickers offer them. Lists are null until they have been read. */
export const useCatalogueStore = defineStore('mapCatalogue', () => {
  const board = useBoardStore();
  const jobs = computed(() => (board.areJobsRead ? board.jobs : null));
  const agents = computed(() =>
    board.isRead ? board.agents.map(agent => ({ ...agent, pureId: bare(agent.id) })) : null,
  );
  const hookList = loaded(
    () => true,
    async () => (await api.getHooks()).hooks ?? [],
  );

  let release = () => {};

  function connectSSE(): void {
    release();
    const reload = hookList.loadSoon;
    release = sseBus.follow({ hook_created: reload, hook_updated: reload, hook_deleted: reload });
  }

  const cleanupSSE = () => release();

  return { jobs, agents, hooks: hookList.content, connectSSE, cleanupSSE };
});
