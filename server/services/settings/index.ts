export { mcpServerStates } from '../../runtime/mcp/index.ts';
export { createCrew, deleteCrew, listCrews, updateCrew } from './crews.ts';
export { createMcpServer, deleteMcpServer, updateMcpServer } from './mcpServers.ts';
export { chooseSettings, getMenuFacts } from './menu.ts';
export { getConfig, updateConfig } from './mergedConfig.ts';
