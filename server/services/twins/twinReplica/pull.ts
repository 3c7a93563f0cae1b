import { runTransaction } from '../../../models/db.ts';
import { storeConfirmedFact } from '../../../models/twins/facts.ts';
import { removeFromOutbox } from '../../../models/twins/outbox.ts';
import { storeProjection } from '../../../models/twins/replicas.ts';
import type { AcceptedFact, FactType } from '../../../shared/records/twins.ts';
import { assertAcceptedFact, canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { broadcastFact } from './announce.ts';
import { RowsAtWork } from './colleagues.ts';
import { fetchFacts } from './company.ts';
import { listFruitless, tellFruitless } from './fruitless.ts';
import { requireTwin, type Twin } from './twins.ts';
import { tellWork } from './workListener.ts';

/** Nothing else sets agents to work, above all no change of a row. */
const WAKING: FactType[] = ['execution.requested', 'responsibility.assigned'];

/** Takes over what the team has done since. */
export async function pullPages(twinId: string): Promise<void> {
  for (let hasMore = true; hasMore; ) {
    const twin = requireTwin(twinId);
    if (twin.accessState === 'revoked') return;
    const page = await fetchFacts(twinId, twin.records.seq);
    if (page.facts.length === 0) return;
    const facts = storePage(twin, page.facts);
    for (const fact of facts) broadcastFact(fact);
    if (facts.some(({ type }) => WAKING.includes(type))) tellWork(twinId);
    hasMore = page.hasMore;
    if (!hasMore) await storeState(twin);
  }
}

/** So many records are written for each fact, on an average, however large the business is. */
const RECORDS_PER_FACT = 4;

/** Stores what the facts come to once enough have come since: a start makes up the rest from the facts themselves. */
async function storeState(twin: Twin): Promise<void> {
  const { id, records, storedSeq } = twin;
  if ((records.seq - storedSeq) * RECORDS_PER_FACT < records.size) return;
  storeProjection(id, await records.toText(), records.seq);
  twin.storedSeq = records.seq;
}

/** Stores all facts of a page, or nothing. */
function storePage(twin: Twin, page: unknown[]): AcceptedFact[] {
  const { id, companyId, records } = twin;
  const takeBack: (() => void)[] = [];
  try {
    return runTransaction(() => {
      const atWork = new RowsAtWork(id, records);
      const facts = page.map(input => {
        const fact = assertAcceptedFact(input);
        if (fact.companyId !== companyId || fact.twinId !== id)
          throw new Error('事实公司归属与本地副本不一致');
        takeBack.push(records.apply(fact));
        storeConfirmedFact(fact, canonicalStringify(fact));
        atWork.note(fact, removeFromOutbox(id, fact.factId));
        return fact;
      });
      atWork.settle(id, records);
      tellFruitless(twin, listFruitless(twin, facts));
      return facts;
    });
  } catch (error) {
    for (const undo of takeBack.reverse()) undo();
    throw error;
  }
}
