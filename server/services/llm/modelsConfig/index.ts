export { loadModels, MODELS_FILE, maskModels, saveModels } from './modelsFile.ts';
export { testLLM } from './testModel.ts';
export { applyTestState, recordTestResult, TEST_STATE_FILE } from './testState.ts';
export { applyModelsUpdate, FORMAT_VERSION } from './update.ts';
