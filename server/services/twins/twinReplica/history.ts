import { isFactAt } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { fetchFacts } from './company.ts';
import { requireTwin } from './twins.ts';

/** How long a company may have another history before that is noticed. */
const CHECK_PERIOD_MS = 10 * 60_000;
/** When a business was last found to have the history that this device knows. */
const checkedAt = new Map<string, number>();

export const isCheckDue = (twinId: string): boolean =>
  Date.now() - (checkedAt.get(twinId) ?? Number.NEGATIVE_INFINITY) >= CHECK_PERIOD_MS;

export const checkSoon = (twinId: string): boolean => checkedAt.delete(twinId);

/** Whether the company has gone back to a backup: otherwise the last fact is still the same one. */
export async function hasOtherHistory(twinId: string): Promise<boolean> {
  const { seq } = requireTwin(twinId).records;
  const [last] = seq > 0 ? (await fetchFacts(twinId, seq - 1, 1)).facts : [];
  if (seq > 0 && !(isRecord(last) && isFactAt(twinId, seq, last.factId))) return true;
  checkedAt.set(twinId, Date.now());
  return false;
}
