import type { NodeOverview } from '../../server/shared/records/map.ts';

/** How the dot of a status looks. */
export const STATUS_DOTS: Record<NodeOverview['status'], string> = {
  running: 'dot--run',
  scheduled: 'dot--wait',
  awaiting: 'dot--warn',
  attention: 'dot--bad',
  closed: 'dot--ok',
  idle: 'dot--off',
};
