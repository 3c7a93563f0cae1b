export { callMcpTool, discoverMcpTools, invalidateCache } from './servers.ts';
export { registerMcpTools } from './tools.ts';
