/*
 * Loads adapters, agents, crews, MCP servers and the model configuration from the backend into
 * refs, and refreshes them on live events. The callback given to sharedRead writes a read's
 * answer; the fetch around it has failures logged and decides what they leave behind. Changes to
 * definitions go to the backend first and then run the matching fetch, so the lists hold what the
 * backend answers, not what the caller sent. Choices from the page's menu go the other way round:
 * they apply locally at once and are taken back if the request fails.
 */
import { defineStore } from 'pinia';
import { ref } from 'vue';
import type {
  AccentColor,
  AdapterEntry,
  LocaleSetting,
  Theme,
} from '../../../server/shared/records/config.ts';
import type { ModelsConfig } from '../../../server/shared/records/models.ts';
import type {
  AgentPersona,
  AgentRecord,
  CrewDefinition,
  CrewRecord,
  McpServerEntry,
  McpServerState,
  RuntimeConfig,
} from '../../../server/shared/records/runtime.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { api } from '../api/index.ts';
import { useAppearance } from '../appearance.ts';
import { setClientLocale } from '../i18n.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';

/** Runtime settings and model list in one, as the backend answers them; keys are masked. */
export type WorkbenchConfig = RuntimeConfig & ModelsConfig;

/**
 * Laid under the backend's flags by setFeatures, so that both names are defined as off before the
 * first answer and when an answer leaves them out.
 */
const NO_FEATURES = { lightApp: false, businessMap: false };
/** The settings that all screens share, and the definitions of agents, crews and MCP servers. */
export const useSettingsStore = defineStore('settings', () => {
  const adapters = ref<AdapterEntry[]>([]);
  const crewaiAgents = ref<AgentRecord[]>([]);
  const crews = ref<CrewRecord[]>([]);
  const mcpServers = ref<McpServerEntry[]>([]);
  /** How the servers are doing that were needed since the backend started, by id. */
  const mcpStates = ref<Record<string, McpServerState>>({});
  const crewaiConfig = ref<WorkbenchConfig | null>(null);
  const features = ref<Record<string, boolean>>(NO_FEATURES);
  const locale = ref<LocaleSetting>('system');
  const setupNeverShow = ref(false);
  /** The reads that failed when they were last tried: their list is empty because nobody knows what is in it. */
  const failed = ref(new Set<string>());
  const appearance = useAppearance();

  /** Runs a call that must not fail: its error is logged and answered with null. */
  async function attempt<T>(action: string, call: () => Promise<T>): Promise<T | null> {
    try {
      // Called and awaited inside the try, so that a rejected promise ends in the catch as well as
      // an error thrown at once.
      const answer = await call();
      failed.value.delete(action);
      return answer;
    } catch (error) {
      console.error(`[SettingsStore] ${action} error:`, error);
      failed.value.add(action);
      return null;
    }
  }

  const readAdapters = sharedRead(api.getAdapters, answer => {
    adapters.value = answer.adapters ?? [];
  });
  const readConfig = sharedRead(api.getCrewaiConfig, answer => {
    crewaiConfig.value = answer;
  });
  const readAgents = sharedRead(api.getCrewaiAgents, answer => {
    crewaiAgents.value = answer.agents ?? [];
  });
  const readCrews = sharedRead(api.getCrews, answer => {
    crews.value = answer.crews ?? [];
  });
  const readMcpServers = sharedRead(api.getMcpServers, answer => {
    // Only an explicit false switches a server off: an entry without `enabled` becomes true here,
    // so readers of the list need no default of their own.
    mcpServers.value = (answer.servers ?? []).map(server => ({
      ...server,
      enabled: server.enabled !== false,
    }));
    mcpStates.value = answer.states ?? {};
  });

  /** Answers whether it could be read. */
  const canRead = async (action: string, read: () => Promise<void>) =>
    (await attempt(action, () => read().then(() => true))) === true;

  async function fetchAdapters() {
    // A read that succeeds yields no value, and attempt answers null on failure; canRead therefore
    // maps success to true. On failure the list is emptied, and the name in `failed` tells this
    // from a list that is really empty.
    if (!(await canRead('fetchAdapters', readAdapters))) adapters.value = [];
    return adapters.value;
  }

  async function fetchCrewaiConfig() {
    if (!(await canRead('fetchCrewaiConfig', readConfig))) crewaiConfig.value = null;
    return crewaiConfig.value;
  }

  async function fetchCrewaiAgents() {
    if (!(await canRead('fetchCrewaiAgents', readAgents))) crewaiAgents.value = [];
    return crewaiAgents.value;
  }

  /** A failed read keeps the old list, because each crew's conversation lives as long as the crew is listed. */
  async function fetchCrews() {
    // The result is ignored on purpose: the failure is still logged and noted in `failed`, but
    // callers get the list as it was.
    await canRead('fetchCrews', readCrews);
    return crews.value;
  }

  /** Answers null when the servers couldn't be read, so that callers can tell that from an empty list. */
  async function fetchMcpServers() {
    if (await canRead('fetchMcpServers', readMcpServers)) return mcpServers.value;
    // One read fills both refs, so both are emptied together; otherwise states would remain for
    // servers that are no longer listed.
    mcpServers.value = [];
    mcpStates.value = {};
    return null;
  }

  async function fetchFeatures() {
    // One answer carries the flags, the appearance, the locale and the setup guide's flag. If it
    // fails, theme, accent, locale and features keep their current values.
    const config = await attempt('fetchFeatures', api.getConfig);
    if (config) {
      setFeatures(config.features);
      appearance.setTheme(config.theme);
      appearance.setAccent(config.accentColor);
      setLocale(config.locale);
      setupNeverShow.value = Boolean(config.setupNeverShow);
    } else {
      // The setup guide's flag has a call of its own, which is tried when the whole configuration
      // can't be had. If this fails too, the flag stays as it was.
      const answer = await api.getSetupNeverShow().catch(() => null);
      if (answer) setupNeverShow.value = Boolean(answer.setupNeverShow);
    }
  }

  async function fetchAll() {
    // The reads run side by side. Each fetch handles its own failed request, so one that fails
    // doesn't keep the others from filling their lists.
    await Promise.all([
      fetchAdapters(),
      fetchCrewaiConfig(),
      fetchCrewaiAgents(),
      fetchCrews(),
      fetchMcpServers(),
      fetchFeatures(),
    ]);
  }

  // A failed change is the caller's to tell; after a successful one the list is read anew.
  const createCrewaiAgent = (agent: Partial<AgentPersona>) =>
    change(api.createCrewaiAgent(agent), fetchCrewaiAgents);
  const updateCrewaiAgent = (id: string, fields: Partial<AgentPersona>) =>
    change(api.updateCrewaiAgent(id, fields), fetchCrewaiAgents);
  const deleteCrewaiAgent = (id: string) => change(api.deleteCrewaiAgent(id), fetchCrewaiAgents);

  const createCrew = (crew: Partial<CrewDefinition>) => change(api.createCrew(crew), fetchCrews);
  const updateCrew = (id: string, fields: Partial<CrewDefinition>) =>
    change(api.updateCrew(id, fields), fetchCrews);
  const deleteCrew = (id: string) => change(api.deleteCrew(id), fetchCrews);

  const addMcpServer = (server: Omit<McpServerEntry, 'id'>) =>
    change(api.addMcpServer(server), fetchMcpServers);
  const updateMcpServer = (id: string, fields: Partial<McpServerEntry>) =>
    change(api.updateMcpServer(id, fields), fetchMcpServers);
  const removeMcpServer = (id: string) => change(api.removeMcpServer(id), fetchMcpServers);

  async function updateCrewaiConfig(config: object) {
    try {
      // The await matters: without it a rejection would pass by this catch and not be logged.
      // Unlike in attempt, the error is thrown on to the caller.
      return await change(api.updateCrewaiConfig(config), fetchCrewaiConfig);
    } catch (error) {
      console.error('[SettingsStore] updateCrewaiConfig error:', error);
      throw error;
    }
  }

  function setLocale(value?: LocaleSetting) {
    // A missing or empty value means 'system'. The ref and the translations are set together, so a
    // locale that is taken back must come through here as well.
    locale.value = value || 'system';
    setClientLocale(locale.value);
  }

  function setFeatures(value?: Record<string, boolean>) {
    // Builds a new object instead of writing into NO_FEATURES, which is also the ref's first
    // value. For example, { lightApp: true } gives { lightApp: true, businessMap: false }.
    features.value = { ...NO_FEATURES, ...value };
  }

  const isFeatureEnabled = (name: string) => Boolean(features.value[name]);

  // What the user chooses in the page's own menu holds at once, and no longer if it can't be stored.

  const chooseTheme = (value: Theme) =>
    choose(appearance.theme.value, value, appearance.setTheme, api.chooseSettings({ theme: value }));
  const chooseAccent = (value: AccentColor) =>
    choose(appearance.accent.value, value, appearance.setAccent, api.chooseSettings({ accentColor: value }));
  const chooseLocale = (value: LocaleSetting) =>
    choose(locale.value, value, setLocale, api.saveLocale(value));
  const chooseFeature = (name: string, isOn: boolean) => {
    // The local value is the whole map with one flag replaced, while the request names that flag
    // alone. If storing fails, choose puts the former map back.
    const value = { ...features.value, [name]: isOn };
    return choose(features.value, value, setFeatures, api.chooseSettings({ features: { [name]: isOn } }));
  };

  async function dismissSetupGuide() {
    // Set before the request and not taken back: if storing fails, attempt logs it and the guide
    // stays dismissed in this page.
    setupNeverShow.value = true;
    await attempt('dismissSetupGuide', api.dismissSetupGuide);
  }

  const { connectSSE, cleanupSSE } = liveConnection(() =>
    sseBus.follow({
      agent_created: fetchCrewaiAgents,
      agent_updated: fetchCrewaiAgents,
      agent_deleted: async (deleted: { id: string; pureId: string }) => {
        // Waits for the list's reads before filtering, so that the filter works on what they have
        // written. An entry goes if either its full id or its bare id matches the deleted agent.
        await readAgents.settled();
        crewaiAgents.value = crewaiAgents.value.filter(
          ({ id }) => id !== deleted.id && bare(id) !== deleted.pureId,
        );
      },
      crew_updated: async ({ action, crewId }: { action: string; crewId?: string }) => {
        // Anything but a deletion needs the new data and starts a read without waiting for it; a
        // deletion only needs the id.
        if (action !== 'deleted') return void fetchCrews();
        await readCrews.settled();
        crews.value = crews.value.filter(({ id }) => id !== crewId);
      },
      config_updated: fetchCrewaiConfig,
      official_models_updated: fetchCrewaiConfig,
      mcp_updated: fetchMcpServers,
      mcp_state: async ({ serverId, state }) => {
        await readMcpServers.settled();
        // An event without a state removes the server's entry, so a missing key means that no
        // state is known.
        if (state) mcpStates.value[serverId] = state;
        else delete mcpStates.value[serverId];
      },
      adapter_updated: fetchAdapters,
      adapter_connected: fetchAdapters,
      adapter_disconnected: fetchAdapters,
    }),
  );

  return {
    adapters,
    crewaiAgents,
    crews,
    mcpServers,
    mcpStates,
    crewaiConfig,
    features,
    ...appearance,
    locale,
    setupNeverShow,
    failed,
    fetchAdapters,
    fetchCrewaiConfig,
    fetchCrewaiAgents,
    fetchCrews,
    fetchMcpServers,
    fetchFeatures,
    fetchAll,
    createCrewaiAgent,
    updateCrewaiAgent,
    deleteCrewaiAgent,
    createCrew,
    updateCrew,
    deleteCrew,
    addMcpServer,
    updateMcpServer,
    removeMcpServer,
    updateCrewaiConfig,
    setLocale,
    isFeatureEnabled,
    setFeatures,
    chooseTheme,
    chooseAccent,
    chooseLocale,
    chooseFeature,
    dismissSetupGuide,
    connectSSE,
    cleanupSSE,
  };
});

/**
 * The request is already under way when it is passed in. If it is rejected, the second read is
 * skipped and the caller gets the error; otherwise the caller continues only after the list was
 * read again. The fetches passed here absorb failed reads, so a stored change isn't reported as
 * failed because of them.
 */
async function change<T>(answer: Promise<T>, readAgain: () => Promise<unknown>): Promise<T> {
  const result = await answer;
  await readAgain();
  return result;
}

/**
 * `before` is captured by the caller before `apply` runs, so it is still the old value when it is
 * needed for the way back. `apply` must be able to run twice, as a failed request calls it again
 * with that value.
 */
async function choose<Value>(
  before: Value,
  value: Value,
  apply: (value: Value) => void,
  stored: Promise<unknown>,
): Promise<void> {
  apply(value);
  try {
    await stored;
  } catch (error) {
    apply(before);
    throw error;
  }
}
