import type { MapTree } from '../../../server/shared/records/map.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';

/** The businesses that work together, as pairs of ids: each pair once, however many links there are. */
export function connectedBusinesses({ businesses, links }: MapTree): [string, string][] {
  const homes = new Map(
    businesses.flatMap(businessNodes).map(({ node, business }) => [node.id, business.id]),
  );
  const pairs = new Map<string, [string, string]>();
  for (const link of links) {
    const from = homes.get(link.from_node_id);
    const to = homes.get(link.to_node_id);
    if (!from || !to || from === to) continue;
    const key = [from, to].sort().join('|');
    if (!pairs.has(key)) pairs.set(key, [from, to]);
  }
  return [...pairs.values()];
}

const WIDEST_BEND = 24;

/**
 * A curve from the right edge of the card that is further left to the left edge of the other one. Where one stands below
 * the other, it leads around what is between them, beside the column.
 */
export function connectingCurve(one: DOMRect, other: DOMRect, board: DOMRect): string {
  const [left, right] = one.left > other.left ? [other, one] : [one, other];
  const isColumn = right.left < left.right;
  const x1 = left.right - board.left;
  const y1 = left.top + left.height / 2 - board.top;
  const x2 = (isColumn ? right.right : right.left) - board.left;
  const y2 = right.top + right.height / 2 - board.top;
  const bend = Math.min(WIDEST_BEND, Math.abs(y2 - y1) / 16);
  const middle = isColumn ? Math.max(x1, x2) + bend : (x1 + x2) / 2;
  return `M${x1} ${y1}C${middle} ${y1} ${middle} ${y2} ${x2} ${y2}`;
}
