import type { MapRun } from '../../../../server/shared/records/nodeRuns.ts';
import { readStoredTime, timeOfDay } from '../../../../server/shared/rules/localTime.ts';
import { translate as t } from '../../../shared/i18n.ts';

/** The words that there are for a status of runs and steps, which engines and agents name differently. */
const STATUSES: Record<string, { key: string; badge?: string; dot?: string }> = {
  running: { key: 'running', badge: 'badge--accent', dot: 'dot--run' },
  'in-progress': { key: 'running', badge: 'badge--accent', dot: 'dot--run' },
  done: { key: 'completed', badge: 'badge--ok', dot: 'dot--ok' },
  success: { key: 'completed', badge: 'badge--ok', dot: 'dot--ok' },
  completed: { key: 'completed', badge: 'badge--ok', dot: 'dot--ok' },
  failed: { key: 'error', badge: 'badge--bad', dot: 'dot--bad' },
  error: { key: 'error', badge: 'badge--bad', dot: 'dot--bad' },
  cancelled: { key: 'cancelled' },
  pending: { key: 'pending' },
  todo: { key: 'pending' },
};

/** How a status reads and looks; one that nobody knows is called what it is. */
export function lookOf(status: string): { text: string; badge?: string; dot?: string } {
  const look = STATUSES[status];
  return { ...look, text: look ? t(`map.node.runs.status.${look.key}`) : status };
}

/** The same for a run in the list, with how far the agent on duty has come with it. */
export function lookOfRun({ status, closeoutStatus }: Pick<MapRun, 'status' | 'closeoutStatus'>) {
  const { text, badge } = lookOf(status);
  const dot = status === 'running' ? 'dot--run' : 'dot--off';
  if (!closeoutStatus) return { text, badge, dot };
  const words = `${text} · ${t(`map.node.runs.closeoutShort.${closeoutStatus}`)}`;
  if (closeoutStatus === 'attention') return { text: words, badge: 'badge--bad', dot: 'dot--bad' };
  return { text: words, badge, dot: closeoutStatus === 'closed' ? dot : 'dot--warn' };
}

/** A time of the backend as short as it can be: 3/5 22:07. */
export function shortTime(stamp: string | null | undefined): string {
  if (!stamp) return '';
  const time = readStoredTime(stamp);
  return time ? `${time.getMonth() + 1}/${time.getDate()} ${timeOfDay(time)}` : stamp;
}

const KB = 1024;

export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes}B`;
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)}KB` : `${(bytes / KB / KB).toFixed(1)}MB`;
}
