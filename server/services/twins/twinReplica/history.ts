import { isFactAt } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { TwinProtocolError } from '../../../shared/twinProtocol/index.ts';
import { fetchFacts } from './company.ts';
import { requireTwin } from './twins.ts';

/** How long a company may have another history before that is noticed. */
const CHECK_PERIOD_MS = 10 * 60_000;
/** When a business was last found to have the history that this device knows. */
const checkedAt = new Map<string, number>();

export const isCheckDue = (twinId: string): boolean =>
  Date.now() - (checkedAt.get(twinId) ?? Number.NEGATIVE_INFINITY) >= CHECK_PERIOD_MS;

export const checkSoon = (twinId: string): boolean => checkedAt.delete(twinId);

/** The last fact is still the same one, unless the company has gone back to a backup. */
export async function checkHistory(twinId: string): Promise<void> {
  const { seq } = requireTwin(twinId).records;
  const [last] = seq > 0 ? (await fetchFacts(twinId, seq - 1, 1)).facts : [];
  if (seq > 0 && !(isRecord(last) && isFactAt(twinId, seq, last.factId))) {
    throw new TwinProtocolError('FACT_SEQUENCE_MISMATCH');
  }
  checkedAt.set(twinId, Date.now());
}
