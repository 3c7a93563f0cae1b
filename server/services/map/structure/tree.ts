import { listTree } from '../../../models/map/tree.ts';
import type { MapTree } from '../../../shared/records/map.ts';
import { virtualTree } from '../../twins/index.ts';

/** The user's businesses, and behind them those that a team shares. */
export function readTree(): MapTree {
  const [own, team] = [listTree(), virtualTree()];
  return { businesses: [...own.businesses, ...team.businesses], links: [...own.links, ...team.links] };
}
