export { builtInBehind } from './englishDefaults.ts';
export { resolveAgentId } from './resolveAgent.ts';
export { seedDefaults } from './seedDefaults.ts';
export { createAgent, deleteAgent, listAgents, setBusyProbe, updateAgent } from './settings.ts';
export { workspacePath, workspaceSection } from './workspace.ts';
