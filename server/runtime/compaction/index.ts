export { applyIntraOverlay, type IntraOverlay, splitCurrentTurn } from './exchanges.ts';
export { compactNow, maybeCompact } from './interTurn.ts';
export { fallbackExchangeSummary, summarizeExchangeGroups } from './intraTurn.ts';
export { lastPromptTokens, notePromptTokens } from './promptTokens.ts';
export { getRecord } from './records.ts';
export { requestSummary, type SummaryCall, summaryInputCap } from './summaryCall.ts';
