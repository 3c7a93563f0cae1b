/** How other areas reach a model: an agent's own, or the active one. */
export { askText } from './askText.ts';
export { contextLimitOf, openModelRoute, resolveContextLimit, resolveLlm } from './modelRoute.ts';
