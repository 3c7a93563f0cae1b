import type { TextSegment } from '../../../server/shared/records/chat.ts';
import { type CardProposal, isCardProposal, readCardProposal, textBeforeCard } from './card.ts';
import { nameOpenPlan, type Plan, splitPlan, withoutGrowingPlan } from './plan.ts';

/** What a reply proposes, to be read where the agent has written it for the page. */
export type Offer = { type: 'plan'; plan: Plan } | { type: 'card'; card: CardProposal };

/** The parts of a text; what is still growing is offered only once it is whole. */
export function splitOffers(segment: TextSegment, isGrowing: boolean): (TextSegment | Offer)[] {
  const withText = (text: string) => (text.trim() ? [{ ...segment, text }] : []);
  const found = splitPlan(segment.text);
  if (found) {
    return [...withText(found.before), { type: 'plan', plan: found.plan }, ...withText(found.after)];
  }
  if (isGrowing) return withText(withoutGrowingPlan(segment.text));
  if (!isCardProposal(segment.text)) return [segment];
  const card = readCardProposal(segment.text);
  return card.markdown ? [...withText(textBeforeCard(segment.text)), { type: 'card', card }] : [segment];
}

/** For places without room for what is proposed: its name stands for it. */
export function nameOffers(text: string): string {
  const found = splitPlan(text);
  if (found) return found.before + found.plan.title + found.after;
  return (isCardProposal(text) && readCardProposal(text).name) || nameOpenPlan(text);
}
