export { comfortableLimit, fitsWhole, guardLlmRequest, guardPromptedRequest, roomBeside } from './guard.ts';
export { trimEventsByTokenBudget } from './history.ts';
export { contextLimitError } from './messageWindow.ts';
export { toolResultPlaceholder } from './shorten.ts';
