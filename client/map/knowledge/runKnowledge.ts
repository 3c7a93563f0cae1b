import type { KnowledgeCall } from '../../../server/shared/records/jobs.ts';
import type { MapDataRef } from '../../../server/shared/records/map.ts';
import { clientI18n, translate as t } from '../../shared/i18n.ts';

/** Where a piece of knowledge comes from: a document, or an entry of a library. */
export interface OpenedSource {
  kind: MapDataRef['kind'];
  refId: string;
  entryId: string;
}

export const isFailed = (status: string): boolean => status === 'error' || status === 'failed';

/** A word that nobody has translated stands for itself. */
export function statusText(status: string): string {
  const key = `table.knowledgeStatus.${status}`;
  return clientI18n.global.te(key) ? t(key) : status;
}

/** The oldest first; one whose time can't be read is taken for the oldest. */
export const byTime = (calls: KnowledgeCall[]): KnowledgeCall[] =>
  calls.toSorted((one, other) => timeOf(one) - timeOf(other));

const timeOf = ({ createdAt }: KnowledgeCall) => Date.parse(createdAt) || 0;
