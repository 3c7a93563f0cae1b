export { comfortableLimit, fitsWhole, guardLlmRequest } from './guard.ts';
export { trimEventsByTokenBudget } from './history.ts';
export { toolResultPlaceholder } from './shorten.ts';
