import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import { isInBatch } from '../../../models/twins/batches.ts';
import {
  type OutboxItem,
  type RefusedPart,
  removeFromOutbox,
  setOutboxStatus,
} from '../../../models/twins/outbox.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import type { TwinFact } from '../../../shared/records/twins.ts';
import { rowNews } from './announce.ts';
import { tellFruitless } from './fruitless.ts';
import { endsWork, TOO_LATE } from './standing.ts';
import { requireTwin } from './twins.ts';

interface Refused {
  code: string;
  isForbidden: boolean;
}

/** Changes whose answer somebody waits for, with why they were refused. */
const awaited = new Map<string, Refused | null>();
/** Refused changes that looked done, by business, until the user has been told. */
const untold = new Map<string, Record<'late' | 'forbidden' | 'refused', number>>();

/** Whoever made the facts hears of a refusal from what this answers, as long as `work` goes on. */
export async function awaitingAnswer<Result>(
  factIds: string[],
  work: () => Promise<Result>,
): Promise<{ result: Result; refusals: Map<string, Refused> }> {
  for (const id of factIds) awaited.set(id, null);
  const refusals = new Map<string, Refused>();
  try {
    return { result: await work(), refusals };
  } finally {
    for (const id of factIds) {
      const refused = awaited.get(id);
      if (refused) refusals.set(id, refused);
      awaited.delete(id);
    }
  }
}

/** The same for a change that may go out much later; `refusalOf` tells what has become of it. */
export function expectAnswer(factId: string): void {
  awaited.set(factId, null);
}

/** Why the company hasn't taken a change for which somebody waits, if it has refused it; to be asked until all is known. */
export const refusalOf = (factId: string): Refused | null => awaited.get(factId) ?? null;

export function forgetAnswer(factId: string): void {
  awaited.delete(factId);
}

/** The company won't have a change. The user decides what becomes of it, if there is anything to decide. */
export function takeRefusal({ factId, fact }: OutboxItem, code: string, part: RefusedPart = {}): void {
  const { twinId, type, entityKey: key } = fact;
  const { isForbidden = false } = part;
  const isForbiddenWork = isForbidden && type.startsWith('execution.');
  const isOver = isForbiddenWork || isUselessEnd(fact, code);
  if (isOver) removeFromOutbox(twinId, factId);
  else setOutboxStatus(twinId, factId, 'conflict', code, part);
  afterCommit(() => {
    if (type.startsWith('row.')) broadcast('twin_table_changed', rowNews(fact));
    if (awaited.has(factId)) awaited.set(factId, { code, isForbidden });
    else if (isForbiddenWork && type === 'execution.requested') {
      if (!isInBatch(factId)) tellFruitless(requireTwin(twinId), [{ key, why: 'CHANGE_FORBIDDEN' }]);
    } else if (!isOver) {
      const counts = untold.get(twinId) ?? { late: 0, forbidden: 0, refused: 0 };
      counts[code === TOO_LATE ? 'late' : isForbidden ? 'forbidden' : 'refused']++;
      untold.set(twinId, counts);
    }
  });
}

/** The end of some work that isn't this device's any more: the team knows more of it than we do. */
const isUselessEnd = (fact: TwinFact, code: string): boolean =>
  endsWork(fact) && code.startsWith('EXECUTION_');

/** Says in one notice what was refused since the last one. */
export function tellRefusals(twinId: string): void {
  const counts = Object.entries(untold.get(twinId) ?? {});
  untold.delete(twinId);
  const business = requireTwin(twinId).name;
  for (const [why, count] of counts) {
    if (count > 0) notifyUser('agent_notice', t(`twins.${why}`, { business, count }));
  }
}
