export { comfortableLimit, guardLlmRequest } from './guard.ts';
export { trimEventsByTokenBudget } from './history.ts';
export { groupMessagesIntoTurns, truncateMessages } from './messageWindow.ts';
export { toolResultPlaceholder } from './shorten.ts';
