import type { Job } from '../../../server/shared/records/jobs.ts';
import { translate as t } from '../../shared/i18n.ts';

type Look = { key: string; badge?: string };

const STEP: Record<string, Look> = {
  pending: { key: 'idle' },
  todo: { key: 'idle' },
  'in-progress': { key: 'inProgress', badge: 'badge--accent' },
  completed: { key: 'done', badge: 'badge--ok' },
  done: { key: 'done', badge: 'badge--ok' },
  error: { key: 'error', badge: 'badge--bad' },
  skipped: { key: 'skipped' },
};

const RUN: Record<string, Look & { dot: string; colour?: string }> = {
  running: { key: 'inProgress', dot: 'dot--run' },
  completed: { key: 'done', dot: 'dot--ok', colour: 'var(--color-success-text)' },
  error: { key: 'error', dot: 'dot--bad', colour: 'var(--color-danger-text)' },
  cancelled: { key: 'cancelled', dot: '' },
};

/** How the state of a step reads, and the badge it wears; one that nobody knows is called what it is. */
export function lookOfStep(status: string): { text: string; badge?: string } {
  const look = STEP[status];
  return { text: look ? t(`board.status.${look.key}`) : status, badge: look?.badge };
}

export function lookOfRun(status: string): { text: string; dot: string; colour?: string } {
  const look = RUN[status];
  return { text: look ? t(`board.status.${look.key}`) : status, dot: look?.dot ?? '', colour: look?.colour };
}

/** How a job stands: whether it runs, or else what became of its last run. */
export function stateOfJob({ status, lastExecution }: Pick<Job, 'status' | 'lastExecution'>): string {
  if (status === 'in-progress') return 'running';
  if (status === 'error' || lastExecution?.status === 'error') return 'error';
  if (status === 'done') return 'completed';
  return lastExecution?.status === 'cancelled' ? 'cancelled' : 'idle';
}
