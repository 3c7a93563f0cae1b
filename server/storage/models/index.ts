export { currentCatalog, getCurrentRegistry, keepRegistry, validateRegistry } from './catalog.ts';
export {
  FORMAT_VERSION,
  loadModels,
  MODELS_FILE,
  mapEntries,
  maskModels,
  saveModels,
} from './modelsFile.ts';
export { applyTestState, recordTestResult, TEST_STATE_FILE } from './testState.ts';
