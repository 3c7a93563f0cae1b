/** How other areas reach a model: an agent's own, or the active one. */
export { askText } from './askText.ts';
export { catalogModels } from './catalogModels.ts';
export { getModelCatalog } from './modelCatalog.ts';
export { contextLimitOf, maxToolsOf, openModelRoute, resolveLlm, windowOf } from './modelRoute.ts';
export { applyModelsUpdate } from './modelsUpdate.ts';
export * as officialChannel from './officialChannel/index.ts';
export { testLLM } from './testModel.ts';
