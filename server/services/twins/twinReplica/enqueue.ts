import { broadcast } from '../../../events/sse.ts';
import { runTransaction } from '../../../models/db.ts';
import {
  addToOutbox,
  changeOutboxFact,
  getOutboxItem,
  listOutbox,
  type OutboxItem,
  removeFromOutbox,
  setOutboxStatus,
} from '../../../models/twins/outbox.ts';
import { atMost } from '../../../shared/atMost.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { rowNews } from './announce.ts';
import { settleAfter } from './colleagues.ts';
import { type FactInput, makeFact } from './facts.ts';
import { withoutLate } from './meeting.ts';
import { noteOwnWork } from './ownWork.ts';
import { awaitingAnswer } from './refusals.ts';
import { tellMap } from './status.ts';
import { ignore, syncAnew, syncTwin } from './sync.ts';
import { requireTwin } from './twins.ts';

/**
 * Nobody who changes something is kept waiting while the company is away; it may just be back. People aren't either while
 * much else goes out first. Agents are: what they do next depends on the answer.
 */
const PATIENCE_MS = { whileAway: 500, ofPeople: 3000 };

/** Keeps a change, which then counts here, and tries to send it. It stays until the company has handed it out. */
export async function enqueue(twinId: string, input: FactInput): Promise<SentFact> {
  return (await enqueueAll(twinId, [input]))[0]!;
}

/**
 * The same for several changes, which are stored together and sent in one exchange. `isSettled`: who asks for them hears
 * what was refused, and nothing of it stays for the user to decide, as with the changes of agents.
 */
export async function enqueueAll(
  twinId: string,
  inputs: FactInput[],
  { isSettled = false } = {},
): Promise<SentFact[]> {
  const facts = inputs.map(input => makeFact(twinId, input));
  facts.forEach(noteOwnWork);
  runTransaction(() => {
    for (const fact of facts) addToOutbox(fact, canonicalStringify(fact));
  });
  const ids = facts.map(({ factId }) => factId);
  const isByAgent = facts.some(({ actor }) => actor.kind === 'agent');
  const { result: failure, refusals } = await awaitingAnswer(ids, () =>
    send(twinId, ids.at(-1) ?? '', isByAgent),
  );
  // An agent is told that nothing was changed.
  if (isSettled || isByAgent) giveUp(twinId, [...refusals.keys()], { isWhole: isByAgent });
  tellMap();
  return facts.map(({ factId, entityKey }) => {
    const refusal = refusals.get(factId) ?? null;
    const item = getOutboxItem(twinId, factId);
    return {
      id: entityKey.split(':')[1] ?? '',
      factId,
      syncStatus: refusal ? 'conflict' : (item?.status ?? 'synced'),
      error: refusal?.code ?? (item?.status === 'pending' ? failure : null),
      ...(refusal?.isForbidden && { isForbidden: true as const }),
    };
  });
}

/** Answers why the last of some changes couldn't be sent, as far as that is known in time. */
async function send(twinId: string, factId: string, isByAgent: boolean): Promise<string | null> {
  let failure = requireTwin(twinId).lastError;
  const patienceMs = failure ? PATIENCE_MS.whileAway : PATIENCE_MS.ofPeople;
  const sending = syncOwn(twinId, factId).then(
    () => {
      failure = null;
    },
    error => {
      failure = messageOf(error);
    },
  );
  await (isByAgent && !failure ? sending : atMost(patienceMs, sending));
  return failure;
}

/** An exchange that was under way may have been past the sending. */
async function syncOwn(twinId: string, factId: string): Promise<void> {
  await syncTwin(twinId);
  if (getOutboxItem(twinId, factId)?.status === 'pending') await syncTwin(twinId);
}

export const outbox = (twinId: string): OutboxItem[] => listOutbox(twinId);

/**
 * Gives up a change that the company has refused, and with that lets the others go on. Where a colleague was faster in some
 * fields, the rest of it goes out.
 */
export function discardConflict(twinId: string, factId: string): void {
  if (!listOutbox(twinId).some(item => item.factId === factId && item.status === 'conflict')) {
    throw new Refusal(400, '冲突项不存在或已处理', { code: 'CONFLICT_GONE' });
  }
  giveUp(twinId, [factId]);
  tellMap();
}

function giveUp(twinId: string, factIds: string[], { isWhole = false } = {}): void {
  const refused = factIds.flatMap(factId => getOutboxItem(twinId, factId) ?? []);
  if (refused.length === 0) return;
  runTransaction(() => {
    for (const item of refused) {
      const rest = isWhole ? null : withoutLate(item);
      if (rest) {
        changeOutboxFact(rest, canonicalStringify(rest));
        setOutboxStatus(twinId, item.factId, 'pending');
      } else removeFromOutbox(twinId, item.factId);
    }
    for (const { fact } of refused) settleAfter(fact);
  });
  for (const { fact } of refused) {
    if (fact.type.startsWith('row.')) broadcast('twin_table_changed', rowNews(fact));
  }
  syncAnew(twinId).catch(ignore);
}
