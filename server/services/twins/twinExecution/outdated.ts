import { findConfirmedFact, listRowFacts } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { BusinessTable, TableField, TableRow } from '../../../shared/records/tables.ts';
import type { AcceptedFact, SeenRow, TwinFact, TwinRequest } from '../../../shared/records/twins.ts';
import { forbidsResult, type LastWrite } from '../../../shared/rules/tables/lastWrite.ts';
import { outbox, writtenBy } from '../twinReplica/index.ts';
import { type Begun, seenOf } from './beginning.ts';
import { isBy } from './claims.ts';

/** Whether what others have written into the row forbids the result of some work. */
export function isOutdated({ twinId, request, row, seen, own }: Begun, table: BusinessTable): boolean {
  const { requestId, entityKey, input } = request;
  const asked = findConfirmedFact(twinId, requestId) as AcceptedFact<'execution.requested'> | null;
  const now = seenOf(twinId, entityKey);
  if (now.version === asked?.payload.seen?.version && now.unsent.length === 0) return false;
  const waiting = outbox(twinId).map(({ fact }) => fact);
  const facts = [...listRowFacts(twinId, entityKey), ...waiting].filter(fact => writtenBy(fact, entityKey));
  const wasSeen = (fact: TwinFact) => isSeen(fact, entityKey, seen);
  const wasKnown = asked ? knownTo(asked, facts) : wasSeen;

  const lastWrite = (field: string): LastWrite | null => {
    const writes = facts.filter(fact => Object.hasOwn(writtenBy(fact, entityKey)!, field));
    const last = writes.at(-1);
    if (!last) return null;
    const valueIn = (fact?: TwinFact) => JSON.stringify((fact && writtenBy(fact, entityKey)![field]) ?? null);
    const isNews = (isOld: (fact: TwinFact) => boolean) =>
      !isOld(last) && valueIn(last) !== valueIn(writes.findLast(isOld));
    const by = own.has(last.factId) ? 'worker' : last.actor.kind === 'user' ? 'person' : 'others';
    return { by, isSinceAsked: isNews(wasKnown), isSinceBegun: isNews(wasSeen) };
  };
  const forbids = (fields: TableField[], isFilled: boolean) =>
    fields.some(({ logicalKey }) => {
      const write = lastWrite(logicalKey!);
      return write !== null && forbidsResult(write, { isFilled });
    });
  const names = Object.keys(isRecord(input.outputMapping) ? input.outputMapping : {});
  const filled = table.fields.filter(
    ({ id, logicalKey }) => names.includes(id) || names.includes(logicalKey!),
  );
  return forbids(filled, true) || forbids(inputsOf(request, row, table), false);
}

/** The version of a row that a fact has changed; one that follows from another row begins with a change of that. */
const replacedBy = ({ entityKey, baseVersion = 0 }: TwinFact, key: string): number =>
  entityKey === key ? baseVersion : 0;

const isSeen = (fact: TwinFact, key: string, { version, unsent }: SeenRow): boolean =>
  ('seq' in fact && replacedBy(fact, key) < version) || unsent.includes(fact.factId);

/** What whoever asked for the work knew then, be it that it had still to go out. */
function knownTo(
  { seq, actor, entityKey, baseVersion, payload }: AcceptedFact<'execution.requested'>,
  facts: TwinFact[],
): (fact: TwinFact) => boolean {
  const { seen } = payload;
  if (seen) return fact => isSeen(fact, entityKey, seen);
  // Earlier versions count what they hadn't sent yet, too, and the first ones say nothing.
  const known = new Set<TwinFact>();
  let version = baseVersion ?? Number.POSITIVE_INFINITY;
  for (const fact of facts.toReversed()) {
    if (!('seq' in fact) || Number(fact.seq) > seq) continue;
    const isOwn = isBy(fact.actor, actor);
    if (isOwn) version--;
    if (isOwn || replacedBy(fact, entityKey) < version) known.add(fact);
  }
  return fact => known.has(fact);
}

/** Members with an earlier version only send the values. */
function inputsOf({ input }: TwinRequest, { values }: TableRow, { fields }: BusinessTable): TableField[] {
  const { inputMapping, vars } = input;
  if (isRecord(inputMapping)) {
    const ids = Object.values(inputMapping);
    return fields.filter(({ id }) => ids.includes(id));
  }
  const sent = Object.values(isRecord(vars) ? vars : {});
  return fields.filter(({ id }) => id in values && sent.includes(values[id]));
}
