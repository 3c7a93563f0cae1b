/*
 * Pins down how the card list is sorted, searched, grouped and reordered. The first three share
 * one small set of cards, whose ids, names, dates and categories are chosen so that each sort key
 * gives another order. Cards are compared by their ids joined with spaces, which keeps the
 * expected values short.
 */
import { expect, test } from 'vitest';
import type { PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { findCards, groupCards, moveCategory, type SortKey, sortCards } from './arrange.ts';

/**
 * The cast lets a card leave out fields that these functions don't read; the name falls back to
 * the id unless it is given.
 */
const card = (id: string, fields: Partial<PlandeckSummary> = {}) =>
  ({ id, name: id, description: '', category: '', tags: [], ...fields }) as unknown as PlandeckSummary;
const idsOf = (cards: PlandeckSummary[]) => cards.map(({ id }) => id).join(' ');

/**
 * PD-002 and PD-010 share a date to show what a tie does, PD-001 has no date at all, and PD-003
 * has no category. The description of PD-001 spells its first letter as U plus a combining mark.
 */
const cards = [
  card('PD-002', { name: '中文', updatedAt: '2026-01-02', category: 'report' }),
  card('PD-010', { name: 'Beta', updatedAt: '2026-01-02', category: 'alpha', tags: ['Weekly'] }),
  card('PD-001', { name: 'Alpha', description: 'U\u0308ber', category: 'report' }),
  card('PD-003', { name: '阿里', updatedAt: '2026-01-03' }),
];

// The sort is stable, so the two cards of 2026-01-02 keep their order in the list, and the missing
// date counts as an empty text and comes last. By creation the highest id leads. By name the zh-CN
// collation puts Chinese before Latin letters, and 阿里 before 中文.
test.each<[SortKey, string]>([
  ['updatedAt', 'PD-003 PD-002 PD-010 PD-001'],
  ['createdAt', 'PD-010 PD-003 PD-002 PD-001'],
  ['name', 'PD-003 PD-002 PD-001 PD-010'],
])('sorts by %s', (key, ids) => {
  expect(idsOf(sortCards(cards, key))).toBe(ids);
});

// Covers trimming, case, a match in a tag, and a composed ü that finds the decomposed one. An
// empty query keeps the whole category, and "beta" finds nothing in report because that card
// belongs to alpha.
test.each([
  [null, ' pd-01 ', 'PD-010'],
  [null, 'WEEK', 'PD-010'],
  [null, 'über', 'PD-001'],
  ['report', '', 'PD-002 PD-001'],
  ['report', 'beta', ''],
])('in the category %s the query "%s" finds "%s"', (category, query, ids) => {
  expect(idsOf(findCards(cards, { category, query }))).toBe(ids);
});

// "ops" holds no card and so gets no section. "alpha" isn't in the given order and follows those
// that are. The empty category would sort before "alpha" by name, so it takes the extra step in
// groupCards to bring it to the end.
test('groups follow the order of the categories, and what has none stands last', () => {
  const sections = groupCards(cards, ['ops', 'report']);
  expect(sections.map(({ category, cards }) => `${category}: ${idsOf(cards)}`)).toEqual([
    'report: PD-002 PD-001',
    'alpha: PD-010',
    ': PD-003',
  ]);
});

// The target's place is looked up before the dragged name is taken out. For a onto c that is 2,
// and putting a at 2 in "b c" gives "b c a": dragged down, a name lands behind its target, dragged
// up, before it.
test.each([
  ['a', 'c', 'b c a'],
  ['c', 'a', 'c a b'],
  ['b', 'c', 'a c b'],
])('%s dragged onto %s takes its place', (name, target, order) => {
  expect(moveCategory(['a', 'b', 'c'], name, target).join(' ')).toBe(order);
});
