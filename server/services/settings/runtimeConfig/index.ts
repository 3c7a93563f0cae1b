export { searchTemplates } from '../../../runtime/tools/webSearch/templates.ts';
export {
  loadRuntime,
  maskRuntime,
  RUNTIME_FILE,
  saveRuntime,
} from '../../../storage/settings/runtimeFile.ts';
export {
  createAgent,
  deleteAgent,
  listAgents,
  setBusyProbe,
  updateAgent,
  writeAgentMd,
} from '../../agents/settings.ts';
export { createCrew, deleteCrew, listCrews, updateCrew } from './crews.ts';
export { createMcpServer, deleteMcpServer, listMcpServers, updateMcpServer } from './mcpServers.ts';
export { getConfig, updateConfig } from './mergedConfig.ts';
