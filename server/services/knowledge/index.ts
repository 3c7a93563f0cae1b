export * from './documents/index.ts';
export { startKnowledge } from './upkeep.ts';
