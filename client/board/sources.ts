import type { Job } from '../../server/shared/records/jobs.ts';
import { translate as t } from '../shared/i18n.ts';
import { useSettingsStore } from '../shared/stores/settings/index.ts';

/** The crew that a job was made in, if that still exists. */
export function crewOf({ crewId }: Job) {
  return crewId ? useSettingsStore().crews.find(({ id }) => id === crewId) : undefined;
}

/** Where a job comes from. */
export function sourceOf(job: Job): string {
  const crew = crewOf(job);
  if (!crew) return t('board.crew.manual');
  return `${t(crew.process === 'hierarchical' ? 'board.crew.free' : 'board.crew.sequential')} · ${crew.name}`;
}
