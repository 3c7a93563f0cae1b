import { defineStore } from 'pinia';
import { computed } from 'vue';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { api } from '../../shared/api/index.ts';
import { liveConnection } from '../../shared/live/liveConnection.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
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

  const appList = loaded(
    () => true,
    async () => (await api.getApps()).apps ?? [],
  );

  const [reload, reloadApps] = [hookList.loadSoon, appList.loadSoon];
  const connection = liveConnection(() =>
    sseBus.follow({
      hook_created: reload,
      hook_updated: reload,
      hook_deleted: reload,
      app_created: reloadApps,
      app_updated: reloadApps,
      app_deleted: reloadApps,
    }),
  );

  return { jobs, apps: appList.content, agents, hooks: hookList.content, ...connection };
});
