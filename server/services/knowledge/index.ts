export * from './documents/index.ts';
export * from './libraries/index.ts';
export { agentMemory, saveTurnMemory } from './memory.ts';
export * from './packages/index.ts';
export { agentFiles } from './reading/agentFiles.ts';
export { startKnowledge } from './upkeep.ts';
