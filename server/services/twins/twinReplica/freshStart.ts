/*
 * Replaces the local copy of a shared business by the company's state, or just its definition when
 * a new release may be out. Everything is fetched and checked first, then facts, outbox and
 * replica change in one transaction, and only then does the copy in memory follow. A failure on
 * the way thus leaves an existing copy as it was. Local changes that the company already has leave
 * the outbox, and the others are fitted to the new rows.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { runTransaction } from '../../../models/db.ts';
import { listFactIds, readFacts, removeFactsAfter, storeConfirmedFact } from '../../../models/twins/facts.ts';
import { listOutbox, removeFromOutbox, sendAgain } from '../../../models/twins/outbox.ts';
import { storeReplica } from '../../../models/twins/replicas.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AcceptedFact } from '../../../shared/records/twins.ts';
import { assertAcceptedFact, canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { identity, isStill } from '../identity.ts';
import { tellAll } from './announce.ts';
import { RowsAtWork } from './colleagues.ts';
import { fetchDefinition, fetchFacts, fetchSnapshot, type TwinDefinition } from './company.ts';
import { listForgotten, listFruitless, tellFruitless } from './fruitless.ts';
import { keepLostFacts } from './lostFacts.ts';
import { TwinRecords } from './records.ts';
import { changeTwin, getTwin, keepTwin, requireTwin, type Twin, textOf } from './twins.ts';

/** As many facts as are stored in a few milliseconds. */
const AT_ONCE = 1000;

/** Takes the state of a business as the company has it, with all that has led there. What waits to go out stays. */
export async function initializeTwin(twinId: string): Promise<void> {
  // Remembered before the first wait, to be compared once all requests are through.
  const member = identity();
  const [definition, { seq, projection }] = await Promise.all([
    fetchDefinition(twinId),
    fetchSnapshot(twinId),
  ]);
  if (!isRecord(projection)) throw new Error(t('twins.noAnswer'));
  const history = await fetchHistory(twinId, seq);
  const before = getTwin(twinId);
  const known = new Set(before ? listFactIds(twinId) : []);
  // Facts that are held here but that the company no longer has. With a, b, c here and a, b, d
  // there, c is lost and d is news. A new business has nothing to lose.
  const lost = known.difference(new Set(history.map(({ fact }) => fact.factId)));
  if (before && lost.size > 0) keepLostFacts(before, readFacts(twinId, [...lost]));
  const records = new TwinRecords({ ...projection, seq });
  const store = (facts: typeof history) => {
    for (const { fact, text } of facts) storeConfirmedFact(fact, text);
  };
  // They may be many thousands, and of a new business nobody reads them before the copy counts.
  for (let first = 0; !before && first < history.length; first += AT_ONCE) {
    // 2500 facts make three transactions, and the pause after each lets other work of the process
    // have its turn.
    runTransaction(() => store(history.slice(first, first + AT_ONCE)));
    await nextTurn();
  }
  // Made before the transaction, whose callback can't wait for anything.
  const text = await records.toText();
  // Somebody else may have registered meanwhile, who may see other businesses.
  if (!isStill(member)) return;

  const twin = {
    ...describe(twinId, definition),
    records,
    storedSeq: seq,
    lastSyncAt: new Date().toISOString(),
    lastError: null,
  };
  const news = before ? history.filter(({ fact }) => !known.has(fact.factId)) : [];
  runTransaction(() => {
    // Has to come before the outbox is emptied and needs the old records: it notes the version and
    // values on which the waiting row changes were made.
    const atWork = new RowsAtWork(twinId, before?.records);
    const waiting = new Set(listOutbox(twinId).map(({ factId }) => factId));
    // The facts show which history a copy has: they never change without it.
    if (before) store(history);
    removeFactsAfter(twinId, seq);
    // What waits here and is also in the history has arrived, even if its answer never did. It
    // leaves the outbox and counts as this device's own in the notes below, not as a colleague's
    // news.
    const isBack = new Set(
      history.flatMap(({ fact: { factId } }) =>
        waiting.has(factId) && removeFromOutbox(twinId, factId) ? factId : [],
      ),
    );
    const facts = news.map(({ text }): AcceptedFact => JSON.parse(text));
    for (const fact of facts) atWork.note(fact, isBack.has(fact.factId));
    sendAgain(twinId);
    // Comes after the removal, so that only what still waits is fitted. When facts were lost, all
    // noted rows are fitted, as one may have changed without any news of it.
    atWork.settle(twinId, records, lost.size > 0);
    storeReplica({
      twin_id: twinId,
      company_id: twin.companyId,
      customer_id: twin.customerId,
      name: twin.name,
      shell_id: twin.shellId,
      active_release_id: twin.activeReleaseId,
      shell_json: textOf(twin.shell),
      audience_json: textOf(twin.audience),
      access_state: twin.accessState,
      projection: text,
      cursor: seq,
    });
    if (before)
      tellFruitless(twin, [...listForgotten(before.records, records), ...listFruitless(twin, facts)]);
  });
  // Not reached when the transaction throws, so memory never runs ahead of the database.
  keepTwin(twin);
  tellAll(twin);
}

/**
 * Turns the company's answer into the fields of a twin. The shell id and access state of an
 * existing copy win, so a revoked business doesn't become active by being described again.
 */
function describe(
  id: string,
  { twin, activeRelease }: TwinDefinition,
): Omit<Twin, 'records' | 'storedSeq' | 'lastSyncAt' | 'lastError'> {
  const before = getTwin(id);
  const member = identity();
  const companyId = twin.companyId || member?.companyId || '';
  return {
    id,
    shellId: before?.shellId ?? twin.shellId,
    companyId,
    customerId: member?.customerId ?? companyId,
    name: twin.name,
    activeReleaseId: twin.activeReleaseId ?? null,
    shell: activeRelease ?? null,
    audience: twin.audience ?? null,
    accessState: before?.accessState ?? 'active',
  };
}

/** All facts up to one, as they are stored. */
async function fetchHistory(twinId: string, last: number) {
  const history = [];
  for (let cursor = 0; cursor < last; ) {
    const { facts } = await fetchFacts(twinId, cursor);
    // Whoever is told the same again would ask for ever.
    const isNext = (seq: number) => seq > cursor && seq <= last;
    // Drops what was already read and what came after the snapshot. With 450 as the last, the
    // pages start after 0, 200 and 400, and a fact 451 on the third is left out.
    const known = facts.filter(fact => isRecord(fact) && isNext(Number(fact.seq)));
    if (known.length === 0) throw new Error('快照前的事实历史不完整');
    for (const input of known) {
      const fact = assertAcceptedFact(input);
      const { factId, seq } = fact;
      // Only ids and number are kept beside the text; the few facts that turn out to be news are
      // parsed again later.
      history.push({ fact: { twinId, factId, seq }, text: canonicalStringify(fact) });
      cursor = seq;
    }
  }
  return history;
}

/** Takes over what the author has published since. */
export async function refreshDefinition(twinId: string): Promise<void> {
  const definition = await fetchDefinition(twinId);
  const before = requireTwin(twinId).activeReleaseId;
  // Id and shell id are left out, as they stay the same for the life of a copy.
  const { id: _id, shellId: _line, ...news } = describe(twinId, definition);
  changeTwin(twinId, news);
  // A changed name or audience alone doesn't make the pages read all tables again.
  if (news.activeReleaseId !== before) tellAll(requireTwin(twinId));
}
