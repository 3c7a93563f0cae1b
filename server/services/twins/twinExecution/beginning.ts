import { listRowFacts } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import type { TwinFact, TwinRequest } from '../../../shared/records/twins.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { followWorker, outbox, writtenBy } from '../twinReplica/index.ts';
import type { Collaborators } from './collaborators.ts';

/** Work at a row as it has begun. */
export interface Begun {
  twinId: string;
  request: TwinRequest;
  row: TableRow;
  /** What had changed the row by then. */
  before: ReadonlySet<string>;
  /** What the agent or job at work has changed itself since. */
  own: ReadonlySet<string>;
}

/** Shows an agent or a job its row as it is now, if it is still there: the work may have waited for them, too. */
export function beginWork(
  twinId: string,
  request: TwinRequest,
  worker: string,
  { getRow }: Collaborators['tables'],
): Begun | null {
  const { entityKey } = request;
  const row = getRow(teamId(twinId, 'row', entityKey));
  if (!row) return null;
  const before = new Set(changesOf(twinId, entityKey).map(({ factId }) => factId));
  return { twinId, request: withNewestInputs(request, row), row, before, own: followWorker(worker) };
}

/** All that has written into a row, last what the team doesn't have yet. */
export const changesOf = (twinId: string, key: string): TwinFact[] =>
  [...listRowFacts(twinId, key), ...outbox(twinId).map(({ fact }) => fact)].filter(fact =>
    writtenBy(fact, key),
  );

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
