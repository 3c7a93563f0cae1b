export {
  createAgent,
  deleteAgent,
  listAgents,
  setBusyProbe,
  updateAgent,
  writeAgentMd,
} from './agents.ts';
export { createCrew, deleteCrew, listCrews, updateCrew } from './crews.ts';
export { createMcpServer, deleteMcpServer, listMcpServers, updateMcpServer } from './mcpServers.ts';
export { getConfig, updateConfig } from './mergedConfig.ts';
export { loadRuntime, maskRuntime, RUNTIME_FILE, saveRuntime } from './runtimeFile.ts';
export { searchTemplates } from './searchTemplates.ts';
export { SettingsError } from './settingsError.ts';
