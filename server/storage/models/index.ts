export { currentCatalog, getCurrentRegistry, keepRegistry, validateRegistry } from './catalog.ts';
export {
  FORMAT_VERSION,
  loadModels,
  MODELS_FILE,
  mapEntries,
  maskModels,
  saveModels,
} from './modelsFile.ts';
export {
  CHANNEL_FILE,
  getOfficialKey,
  type OfficialKey,
  readChannelFile,
  writeChannelFile,
} from './officialKeys.ts';
export { applyTestState, recordTestResult, TEST_STATE_FILE } from './testState.ts';
