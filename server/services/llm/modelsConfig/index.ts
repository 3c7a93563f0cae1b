export { testLLM } from './testModel.ts';
export { applyModelsUpdate } from './update.ts';
