import type { PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { searchable } from '../../../server/shared/rules/text/searchable.ts';

export const SORT_KEYS = ['updatedAt', 'createdAt', 'name', 'category'] as const;
export type SortKey = (typeof SORT_KEYS)[number];

export interface Section {
  category: string;
  cards: PlandeckSummary[];
}

const { compare: byName } = new Intl.Collator('zh-CN');
const byText = (a: string, b: string) => (a < b ? -1 : Number(a > b));
/** Ids are given out in order, so these are the newest first. */
const byId = (a: PlandeckSummary, b: PlandeckSummary) => byText(b.id, a.id);

/** The cards of a category, or of all, that hold the query in their name, id, description or a tag. */
export function findCards(
  cards: PlandeckSummary[],
  { category, query }: { category: string | null; query: string },
): PlandeckSummary[] {
  const wanted = searchable(query.trim());
  return cards.filter(
    card =>
      (category === null || card.category === category) &&
      [card.name, card.id, card.description, ...card.tags].some(
        text => text && searchable(text).includes(wanted),
      ),
  );
}

export function sortCards(cards: PlandeckSummary[], key: SortKey): PlandeckSummary[] {
  if (key === 'name') return cards.toSorted((a, b) => byName(a.name, b.name));
  // Those of one day come in the order in which they were changed.
  if (key === 'updatedAt') return cards.toSorted((a, b) => byText(b.updatedAt ?? '', a.updatedAt ?? ''));
  return cards.toSorted(byId);
}

/** One section for each category, in the user's order; what has none stands last. */
export function groupCards(cards: PlandeckSummary[], order: string[]): Section[] {
  const groups = Map.groupBy(cards, card => card.category ?? '');
  const sections = sortCategories([...groups.keys()], order).map(category => ({
    category,
    cards: groups.get(category)!,
  }));
  const loose = sections.find(({ category }) => isUngrouped(category));
  return loose ? [...sections.filter(section => section !== loose), loose] : sections;
}

/** "general" is what a card says that was written without a category. */
export const isUngrouped = (category: string): boolean => !category || category === 'general';

/** Those that the user has put in order come first. */
export function sortCategories(names: string[], order: string[]): string[] {
  const placeOf = (name: string) => (order.includes(name) ? order.indexOf(name) : order.length);
  return names.toSorted((a, b) => placeOf(a) - placeOf(b) || byName(a, b));
}

/** Puts a category in the place of another. */
export function moveCategory(names: string[], name: string, target: string): string[] {
  const place = names.indexOf(target);
  return names.filter(other => other !== name).toSpliced(place, 0, name);
}
