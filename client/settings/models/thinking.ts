import type { CatalogModel } from '../../../server/shared/records/models.ts';

/** What the catalogue says of a model; undefined when it doesn't know the model. */
export type Known = CatalogModel | undefined;
export type ThinkingMode = 'default' | 'on' | 'off';

/** How a form has thinking set. */
interface Thinking {
  reasoningEffort?: string;
  thinkingEnabled?: boolean | '';
}

/** How thinking is set for a model; `custom` is a free text, for models that the catalogue doesn't know. */
export function thinkingStyle(known: Known): CatalogModel['reasoningStyle'] | 'custom' {
  return known?.reasoningStyle ?? 'custom';
}

export function thinkingMode({ reasoningEffort }: Thinking, known: Known): ThinkingMode {
  if (!reasoningEffort) return 'default';
  if (reasoningEffort !== 'none') return 'on';
  return known?.supportsNone ? 'off' : 'default';
}

/** The effort that stands for a mode; "on" keeps a chosen level and else takes the highest. */
export function effortFor(mode: ThinkingMode, draft: Thinking, known: Known): string {
  if (mode === 'default') return '';
  if (mode === 'off') return 'none';
  const { reasoningEffort } = draft;
  return reasoningEffort && reasoningEffort !== 'none' ? reasoningEffort : highestEffort(known);
}

export function highestEffort(known: Known): string {
  return known?.reasoningEfforts.at(-1) ?? 'high';
}

/** The levels to choose from; one that was set before and isn't in the catalogue stays in the list. */
export function effortLevels({ reasoningEffort }: Thinking, known: Known): string[] {
  const levels: string[] = known?.reasoningEfforts ?? [];
  const isExtra = reasoningEffort && reasoningEffort !== 'none' && !levels.includes(reasoningEffort);
  return isExtra ? [...levels, reasoningEffort] : levels;
}

export function isThinkingOn({ thinkingEnabled, reasoningEffort }: Thinking): boolean {
  return typeof thinkingEnabled === 'boolean' ? thinkingEnabled : reasoningEffort !== 'none';
}
