import type { Plandeck } from '../../records/plandecks.ts';

/** What a text lacks that is to become a card; `step` is the number of a step without a name. */
export type CardGap = { type: 'name' } | { type: 'steps' } | { type: 'stepName'; step: number };

export function findGaps({ name, workflow }: Plandeck): CardGap[] {
  const nameless = workflow.find(step => !step.name.trim());
  return [
    ...(name.trim() ? [] : [{ type: 'name' as const }]),
    ...(workflow.length > 0 ? [] : [{ type: 'steps' as const }]),
    ...(nameless ? [{ type: 'stepName' as const, step: nameless.index }] : []),
  ];
}
