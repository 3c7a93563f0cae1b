import { defineStore } from 'pinia';
import { computed, ref, shallowReactive, watch } from 'vue';
import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import type { Release } from '../../shared/api/teamTwins.ts';
import { liveConnection } from '../../shared/live/liveConnection.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { loaded } from '../loaded.ts';
import { readOutbox, readWork } from '../team/described.ts';
import { useMapStore } from './map.ts';

/** After this time the company may be there again. */
const RETRY_MS = 60_000;

/** The businesses that the team shares, and all about the one that is looked after. */
export const useTeamStore = defineStore('mapTeam', () => {
  const map = useMapStore();
  const status = loaded(() => true, api.getTeamTwins);
  const isOpen = ref(false);
  const chosenId = ref<string | null>(null);
  /** The row whose waiting change is to be seen. */
  const shownRowId = ref('');
  /** Null for the list of all of them. */
  const twin = computed(() => status.content.value?.twins.find(({ id }) => id === chosenId.value) ?? null);
  const isRevoked = computed(() => twin.value?.accessState === 'revoked');
  const isLoginExpired = computed(() =>
    Boolean(status.content.value?.twins.some(each => each.isLoginExpired)),
  );
  /** Gone from the map when the access to it was. */
  const business = computed<BusinessEntry | undefined>(() =>
    map.tree.content?.businesses.find(({ teamTwinId }) => teamTwinId === chosenId.value),
  );

  const openId = () => (isOpen.value ? (twin.value?.id ?? null) : null);
  const work = loaded(openId, readWork);
  const outbox = loaded(openId, readOutbox);
  // The company has them, so they aren't read again with everything that happens.
  const releases = loaded(
    () => (isRevoked.value ? null : openId()),
    async id => keepVersions((await api.getTeamTwinReleases(id)).releases ?? []),
  );

  /** What a release is called never changes: the company is asked once for each. */
  const versions = shallowReactive(new Map<string, string>());
  const asked = new Set<string>();
  watch(
    () => map.tree.content,
    tree => {
      for (const { teamTwinId, activeReleaseId } of tree?.businesses ?? []) {
        if (!teamTwinId || !activeReleaseId || versions.has(activeReleaseId) || asked.has(activeReleaseId)) {
          continue;
        }
        asked.add(activeReleaseId);
        api.getTeamTwinReleases(teamTwinId).then(
          answer => void keepVersions(answer.releases ?? []),
          () => void setTimeout(() => asked.delete(activeReleaseId), RETRY_MS),
        );
      }
    },
    { immediate: true },
  );

  function keepVersions(known: Release[]): Release[] {
    for (const { releaseId, version } of known) versions.set(releaseId, version);
    return known;
  }

  /** Whether the company tells just now what it shares, and why it couldn't. */
  const isAsking = ref(false);
  const askFailure = ref('');

  /** `rowId` for one with a change that the team doesn't have. */
  function open(twinId: string | null, rowId = ''): void {
    chosenId.value = twinId;
    shownRowId.value = rowId;
    isOpen.value = true;
    if (!twinId) void askForNew();
  }

  /** A colleague may have published one just now. */
  async function askForNew(): Promise<void> {
    isAsking.value = true;
    askFailure.value = '';
    try {
      await api.syncTeamTwins();
    } catch (error) {
      askFailure.value = (error as Error).message;
    }
    await status.load();
    isAsking.value = false;
  }

  function close(): void {
    isOpen.value = false;
  }

  const loadAll = () => Promise.all([status, work, outbox].map(each => each.load()));
  const loadSoon = (...parts: { loadSoon: () => void }[]) => {
    for (const part of parts) part.loadSoon();
  };

  const { connectSSE, cleanupSSE } = liveConnection(() =>
    sseBus.follow({
      map_updated: status.loadSoon,
      twin_table_changed: () => loadSoon(status, outbox),
      twin_execution_changed: () => loadSoon(status, outbox, work),
      twin_shell_changed: () => loadSoon(status, outbox, releases),
    }),
  );

  return {
    status,
    isOpen,
    chosenId,
    shownRowId,
    twin,
    isRevoked,
    isLoginExpired,
    business,
    work,
    outbox,
    releases,
    versions,
    isAsking,
    askFailure,
    open,
    askForNew,
    close,
    loadAll,
    connectSSE,
    cleanupSSE,
  };
});
