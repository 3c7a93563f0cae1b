export { type ModelRoom, offerMcpTools, roomForMcpTools } from './offer.ts';
export { leadsToServer } from './programFiles.ts';
export { closeMcpServers, discoverMcpTools, invalidateCache, isAllowed, tryMcpServer } from './servers.ts';
export { mcpServerStates } from './states.ts';
export { registerMcpTools } from './tools.ts';
export { TRANSPORTS } from './transports.ts';
export { withoutValues } from './withoutValues.ts';
