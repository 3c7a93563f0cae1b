import { isRecord } from '../../../shared/isRecord.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import type { SeenRow, TwinRequest } from '../../../shared/records/twins.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { followWorker, outbox, requireTwin, writtenBy } from '../twinReplica/index.ts';
import type { Collaborators } from './collaborators.ts';

/** Work at a row as it has begun. */
export interface Begun {
  twinId: string;
  request: TwinRequest;
  row: TableRow;
  /** What was known of the row by then. */
  seen: SeenRow;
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
  const row = getRow(teamId(twinId, 'row', request.entityKey));
  if (!row) return null;
  const seen = seenOf(twinId, request.entityKey);
  return { twinId, request: withNewestInputs(request, row), row, seen, own: followWorker(worker) };
}

/** What is known here of a row now. */
export function seenOf(twinId: string, key: string): SeenRow {
  const waiting = outbox(twinId).filter(({ fact }) => writtenBy(fact, key));
  return {
    version: requireTwin(twinId).records.find('entities', key)?.version ?? 0,
    unsent: waiting.map(({ factId }) => factId),
  };
}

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
