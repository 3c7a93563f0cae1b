import type { LlmEntry } from '../records/models.ts';

/** Under which id the only model of an older release is listed: it may have none of its own. */
export const legacyModelId = (model: Partial<LlmEntry>): string => model.id || 'llm-legacy';
