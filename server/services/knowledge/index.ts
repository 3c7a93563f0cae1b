export * from './documents/index.ts';
export * from './libraries/index.ts';
export { agentMemory, saveTurnMemory } from './memory.ts';
export { startKnowledge } from './upkeep.ts';
