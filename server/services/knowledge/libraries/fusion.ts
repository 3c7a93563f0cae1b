/** The larger it is, the less the first places count more than those behind them. */
const RRF_K = 60;

/**
 * Joins ranked lists by reciprocal rank fusion, whose scores needn't be comparable: what several lists have near the
 * top comes first. Answers what the lists have of each key, in their order.
 */
export function fuse<Item>(lists: Item[][], keyOf: (item: Item) => string): Item[][] {
  const found = new Map<string, { items: Item[]; rank: number }>();
  for (const list of lists) {
    for (const [index, item] of list.entries()) {
      const key = keyOf(item);
      const known = found.get(key) ?? { items: [], rank: 0 };
      known.items.push(item);
      known.rank += 1 / (RRF_K + index + 1);
      found.set(key, known);
    }
  }
  return [...found.values()].sort((a, b) => b.rank - a.rank).map(({ items }) => items);
}
