import type { Hook, TimeConfig } from '../records/hooks.ts';

/**
 * `auto`: an agent watches the tables of its own node. `suggested`: the user has decided that it also takes over rows
 * from the table of another one.
 */
export type WiringKind = 'auto' | 'suggested';

/**
 * For which node a trigger watches a table, and why; null for those that somebody has made. The workbench makes and
 * removes the others itself: they are no part of a node.
 */
export function wiringOf({ origin }: Pick<Hook, 'origin'>): { kind: WiringKind; nodeId: string } | null {
  const [, kind, nodeId] = /^(auto|suggested):(.+)$/.exec(origin) ?? [];
  return nodeId ? { kind: kind as WiringKind, nodeId } : null;
}

/** The one time that it was made for has come. */
export const isSpent = ({ type, config, lastFiredAt }: Hook): boolean =>
  type === 'time' && isOnce(config) && Boolean(lastFiredAt);

export const isOnce = (config: Hook['config']): config is Extract<TimeConfig, { kind: 'once' }> =>
  (config as TimeConfig | null)?.kind === 'once';
