export { loadModels, MODELS_FILE, maskModels, saveModels } from '../../../storage/models/modelsFile.ts';
export { applyTestState, recordTestResult, TEST_STATE_FILE } from '../../../storage/models/testState.ts';
export { testLLM } from './testModel.ts';
export { applyModelsUpdate, FORMAT_VERSION } from './update.ts';
