import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import type { TwinFact } from '../../../shared/records/twins.ts';
import { rowNews } from './announce.ts';
import { requireTwin } from './twins.ts';

/** Changes whose answer somebody waits for. */
const awaited = new Set<string>();

/** Whoever made the facts hears of a refusal from what this answers, as long as `work` goes on. */
export async function awaitingAnswer<Result>(
  factIds: string[],
  work: () => Promise<Result>,
): Promise<Result> {
  for (const id of factIds) awaited.add(id);
  try {
    return await work();
  } finally {
    for (const id of factIds) awaited.delete(id);
  }
}

/** The company won't have a change that looked done: the user must know, as it holds back all behind it. */
export function tellRefusal(fact: TwinFact, code: string): void {
  const { twinId, type, entityKey } = fact;
  if (type.startsWith('row.')) broadcast('twin_table_changed', rowNews({ twinId, type, entityKey }));
  if (awaited.has(fact.factId)) return;
  notifyUser('agent_notice', t('twins.refused', { business: requireTwin(twinId).name, code }));
}
