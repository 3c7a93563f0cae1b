import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import {
  type OutboxItem,
  type RefusedPart,
  removeFromOutbox,
  setOutboxStatus,
} from '../../../models/twins/outbox.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import type { TwinFact } from '../../../shared/records/twins.ts';
import { rowNews } from './announce.ts';
import { TOO_LATE } from './standing.ts';
import { requireTwin } from './twins.ts';

/** Changes whose answer somebody waits for, with why they were refused. */
const awaited = new Map<string, string | null>();
/** Refused changes that looked done, by business, until the user has been told. */
const untold = new Map<string, Record<'late' | 'forbidden' | 'refused', number>>();

/** Whoever made the facts hears of a refusal from what this answers, as long as `work` goes on. */
export async function awaitingAnswer<Result>(
  factIds: string[],
  work: () => Promise<Result>,
): Promise<{ result: Result; refusals: Map<string, string> }> {
  for (const id of factIds) awaited.set(id, null);
  const refusals = new Map<string, string>();
  try {
    return { result: await work(), refusals };
  } finally {
    for (const id of factIds) {
      const code = awaited.get(id);
      if (code) refusals.set(id, code);
      awaited.delete(id);
    }
  }
}

/** The company won't have a change. The user decides what becomes of it, if there is anything to decide. */
export function takeRefusal({ factId, fact }: OutboxItem, code: string, part: RefusedPart = {}): void {
  const { twinId } = fact;
  const isOver = isUselessEnd(fact, code);
  if (isOver) removeFromOutbox(twinId, factId);
  else setOutboxStatus(twinId, factId, 'conflict', code, part);
  afterCommit(() => {
    if (fact.type.startsWith('row.')) broadcast('twin_table_changed', rowNews(fact));
    if (awaited.has(factId)) awaited.set(factId, code);
    else if (!isOver) {
      const counts = untold.get(twinId) ?? { late: 0, forbidden: 0, refused: 0 };
      counts[code === TOO_LATE ? 'late' : part.isForbidden ? 'forbidden' : 'refused']++;
      untold.set(twinId, counts);
    }
  });
}

/** The end of some work that isn't this device's any more: the team knows more of it than we do. */
const isUselessEnd = ({ type }: TwinFact, code: string): boolean =>
  /^execution\.(completed|failed|cancelled)$/.test(type) && code.startsWith('EXECUTION_');

/** Says in one notice what was refused since the last one. */
export function tellRefusals(twinId: string): void {
  const counts = Object.entries(untold.get(twinId) ?? {});
  untold.delete(twinId);
  const business = requireTwin(twinId).name;
  for (const [why, count] of counts) {
    if (count > 0) notifyUser('agent_notice', t(`twins.${why}`, { business, count }));
  }
}
