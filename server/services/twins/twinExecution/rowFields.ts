import { findConfirmedFact, listRowFacts } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { BusinessTable, TableField, TableRow } from '../../../shared/records/tables.ts';
import type { TwinFact, TwinRequest } from '../../../shared/records/twins.ts';
import { isTerminalState } from '../../../shared/rules/tables/tableStates.ts';
import { identity } from '../identity.ts';
import { outbox, writtenBy } from '../twinReplica/index.ts';
import { isBy } from './claims.ts';

/** The request with what its row holds now: it may have waited for days. */
export function withNewestInputs(request: TwinRequest, { values }: TableRow): TwinRequest {
  const { inputMapping } = request.input;
  if (!isRecord(inputMapping)) return request;
  return { ...request, input: { ...request.input, vars: varsOf(values, inputMapping) } };
}

/** What a job gets of a row, by the names that it has for it; nothing for empty fields. */
export const varsOf = (values: TableRow['values'], inputMapping: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(inputMapping).flatMap(([name, field]) => {
      const value = values[String(field)] ?? null;
      return value === null ? [] : [[name, value]];
    }),
  );

interface Work {
  twinId: string;
  request: TwinRequest;
  /** The row as the work began with it, and the last fact by then. */
  row: TableRow;
  since: number;
}

/**
 * Whether somebody has changed what a result is to be written into, or what it was made from, or has closed the row before
 * whoever asked for the work could know.
 */
export function isOutdated(
  { twinId, request, row, since }: Work,
  now: TableRow,
  table: BusinessTable,
): boolean {
  const { requestId, entityKey, input } = request;
  const names = Object.keys(isRecord(input.outputMapping) ? input.outputMapping : {});
  const filled = table.fields.filter(
    ({ id, logicalKey }) => names.includes(id) || names.includes(logicalKey!),
  );
  const isChanged = ({ id }: TableField) => JSON.stringify(row.values[id]) !== JSON.stringify(now.values[id]);
  const isClosed = (field: TableField) => isTerminalState(field, now.values[field.id]);
  const changed = [...filled, ...inputsOf(request, row, table)].filter(isChanged);
  const closed = filled.filter(isClosed);
  if (changed.length + closed.length === 0) return false;

  const facts = [...listRowFacts(twinId, entityKey), ...outbox(twinId).map(({ fact }) => fact)].filter(
    fact => fact.entityKey === entityKey && !isByAgentHere(fact),
  );
  const isWrittenIn = (news: TwinFact[]) => {
    const keys = news.flatMap(fact => Object.keys(writtenBy(fact, entityKey) ?? {}));
    return ({ logicalKey }: TableField) => keys.includes(logicalKey!);
  };
  const isAfter = (seq: number) => (fact: TwinFact) => !('seq' in fact) || Number(fact.seq) > seq;
  const asked = findConfirmedFact(twinId, requestId);
  // Earlier versions don't say what the member has seen.
  const isUnseen = asked?.baseVersion
    ? ({ baseVersion = 0 }: TwinFact) => baseVersion >= asked.baseVersion!
    : isAfter(asked?.seq ?? since);
  return (
    changed.some(isWrittenIn(facts.filter(isAfter(since)))) ||
    closed.some(isWrittenIn(facts.filter(isUnseen)))
  );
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

/** The agent who does the work may write into the row itself. */
const isByAgentHere = ({ actor }: TwinFact): boolean => actor.kind === 'agent' && isBy(actor, identity());
