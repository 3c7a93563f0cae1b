import { findConfirmedFact } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { BusinessTable, TableField, TableRow } from '../../../shared/records/tables.ts';
import type { AcceptedFact, TwinFact, TwinRequest } from '../../../shared/records/twins.ts';
import { forbidsResult, type LastWrite } from '../../../shared/rules/tables/lastWrite.ts';
import { writtenBy } from '../twinReplica/index.ts';
import { type Begun, changesOf } from './beginning.ts';
import { isBy } from './claims.ts';

/** Whether what others have written into the row forbids the result of some work. */
export function isOutdated({ twinId, request, row, before, own }: Begun, table: BusinessTable): boolean {
  const { requestId, entityKey, input } = request;
  const facts = changesOf(twinId, entityKey);
  const asked = findConfirmedFact(twinId, requestId) as AcceptedFact<'execution.requested'> | null;
  const known = asked ? knownTo(asked, facts) : before;

  const lastWrite = (field: string): LastWrite | null => {
    const writes = facts.filter(fact => Object.hasOwn(writtenBy(fact, entityKey)!, field));
    const last = writes.at(-1);
    if (!last) return null;
    const valueIn = (fact?: TwinFact) => JSON.stringify((fact && writtenBy(fact, entityKey)![field]) ?? null);
    const isSince = (earlier: ReadonlySet<string>) =>
      !earlier.has(last.factId) &&
      valueIn(last) !== valueIn(writes.findLast(({ factId }) => earlier.has(factId)));
    const by = own.has(last.factId) ? 'worker' : last.actor.kind === 'user' ? 'person' : 'others';
    return { by, isSinceAsked: isSince(known), isSinceBegun: isSince(before) };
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

/**
 * What whoever asked for the work knew of the row: all that their own computer had written before, also if that went out
 * later, and what it had heard of others.
 */
function knownTo(
  { seq, actor, entityKey, baseVersion, payload }: AcceptedFact<'execution.requested'>,
  facts: TwinFact[],
): ReadonlySet<string> {
  const known = new Set<string>();
  let unsent = 0;
  for (const fact of facts.toReversed()) {
    if (!('seq' in fact) || Number(fact.seq) > seq) continue;
    const isOwn = isBy(fact.actor, actor);
    // Earlier versions count what they hadn't sent yet, too, and the first ones say nothing.
    const seen = payload.seenVersion ?? (baseVersion ?? Number.POSITIVE_INFINITY) - unsent;
    if (isOwn) unsent++;
    // A row that follows from another one begins with a change of that.
    const replaced = fact.entityKey === entityKey ? (fact.baseVersion ?? 0) : 0;
    if (isOwn || replaced < seen) known.add(fact.factId);
  }
  return known;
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
