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
 * Whether somebody has changed what a result is to be written into, or what it was made from, or has closed the row since the
 * work was asked for.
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
  const waiting = outbox(twinId).map(({ fact }) => fact);
  const writtenSince = (seq: number) =>
    [...listRowFacts(twinId, entityKey, seq), ...waiting]
      .filter(fact => fact.entityKey === entityKey && !isByAgentHere(fact))
      .flatMap(fact => Object.keys(writtenBy(fact, entityKey) ?? {}));
  const news = writtenSince(since);
  const isChanged = ({ id, logicalKey }: TableField) =>
    news.includes(logicalKey!) && JSON.stringify(row.values[id]) !== JSON.stringify(now.values[id]);
  const closed = filled.filter(field => isTerminalState(field, now.values[field.id]));
  const isClosedSince = () => {
    const decided = writtenSince(findConfirmedFact(twinId, requestId)?.seq ?? since);
    return closed.some(({ logicalKey }) => decided.includes(logicalKey!));
  };
  return (
    [...filled, ...inputsOf(request, row, table)].some(isChanged) || (closed.length > 0 && isClosedSince())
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
