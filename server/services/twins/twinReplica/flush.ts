import {
  countOutbox,
  getOutboxItem,
  listOutbox,
  nextToSend,
  type OutboxItem,
  setOutboxStatus,
} from '../../../models/twins/outbox.ts';
import { settleSince } from './colleagues.ts';
import { forbidsFact, isServerFault, refusesFact, sendFact } from './company.ts';
import { checkSoon } from './history.ts';
import { takeRefusal } from './refusals.ts';
import { withRefused } from './secondTry.ts';
import { keysOf, standings, TOO_LATE } from './standing.ts';
import { requireTwin } from './twins.ts';

/** Long after every restart and repair of a server. */
const FAILURE_LIMIT_MS = 60 * 60_000;
/** The changes at which the company's server fails though it answers all else, and since when. */
const failing = new Map<string, number>();

/**
 * Sends what this device has changed, one fact after another. A refusal counts once `takeOver` has asked what the company
 * knows: the fact may have arrived before, or a colleague's.
 */
export const flush = (twinId: string, takeOver: () => Promise<void>): Promise<void> =>
  withRefused(twinId, () => sendAll(twinId, takeOver));

async function sendAll(twinId: string, takeOver: () => Promise<void>): Promise<void> {
  for (let item = nextItem(twinId); item; item = nextItem(twinId)) {
    const { factId, fact } = item;
    try {
      const { seq } = (await sendFact(fact)).fact ?? {};
      setOutboxStatus(twinId, factId, 'accepted');
      // New facts come behind all others, unless the company has forgotten some.
      if (seq <= requireTwin(twinId).records.seq) checkSoon(twinId);
      failing.delete(factId);
    } catch (error) {
      const isFault = isServerFault(error);
      if (!isFault && !refusesFact(error)) throw error;
      await takeOver().catch(failure => {
        failing.delete(factId);
        throw failure;
      });
      if (isFault && !(isHopeless(factId) && (await takesOthers(item)))) throw error;
      settleRefusal(item, error.code ?? 'REMOTE_REJECTED', forbidsFact(error));
    }
  }
}

function nextItem(twinId: string): OutboxItem | null {
  if (requireTwin(twinId).accessState === 'revoked') return null;
  return countOutbox(twinId).conflict ? (listNext(twinId)[0] ?? null) : nextToSend(twinId);
}

function listNext(twinId: string): OutboxItem[] {
  const items = listOutbox(twinId);
  const found = standings(items);
  return items.filter(({ factId }) => found.get(factId) === 'next');
}

function isHopeless(factId: string): boolean {
  const since = failing.get(factId) ?? Date.now();
  failing.set(factId, since);
  return Date.now() - since >= FAILURE_LIMIT_MS;
}

/** Whether it is this change at which the server fails: while it only lets itself be read, it takes none. */
async function takesOthers({ fact }: OutboxItem): Promise<boolean> {
  const keys = keysOf(fact);
  const other = listNext(fact.twinId).find(item => !keysOf(item.fact).some(key => keys.includes(key)));
  if (!other) return true;
  try {
    await sendFact(other.fact);
    setOutboxStatus(fact.twinId, other.factId, 'accepted');
    return true;
  } catch (error) {
    failing.clear();
    return refusesFact(error);
  }
}

function settleRefusal(sent: OutboxItem, code: string, isForbidden: boolean): void {
  const { factId, fact } = sent;
  const { twinId, entityKey, baseVersion } = fact;
  const item = getOutboxItem(twinId, factId);
  if (item?.status !== 'pending') return;
  failing.delete(factId);
  if (code === TOO_LATE && baseVersion) {
    // It goes out again on the row as it is now. What an earlier version has stored was never fitted to it.
    if (item.fact.baseVersion !== baseVersion || settleSince(twinId, entityKey, baseVersion)) return;
  }
  takeRefusal(item, code, { isForbidden });
}
