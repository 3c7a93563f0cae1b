import * as browserPermissions from './browserPermissions.ts';

export {
  changeConfig,
  isFeatureOn,
  loadCompanyServerConfig,
  loadConfig,
  saveConfig,
} from './appFile.ts';
export {
  listMcpServers,
  listOf,
  loadRuntime,
  maskRuntime,
  RUNTIME_FILE,
  saveRuntime,
} from './runtimeFile.ts';
export { searchTemplates } from './searchTemplates.ts';
export { browserPermissions };
