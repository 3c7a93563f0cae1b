/*
 * Decides whether an official call may go out now, and throws a 403 Refusal whose code names the
 * first obstacle found. The installed key, price, channel, key record and model are checked before
 * the quota, whose figures already include usage that the company server has yet to settle.
 */
import { hasQuarantined, prepareReports } from '../../../models/officialUsage.ts';
import type { OfficialContext } from '../../../runtime/llm/types.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { OFFICIAL_UNAVAILABLE } from '../../../shared/rules/messages/officialRefusals.ts';
import { readChannelFile } from '../../../storage/models/index.ts';
import { keyRecordOf, quotaFor } from './quota.ts';
import { currentSnapshot } from './store.ts';

/** Refuses a call that the channel, its key, the model or the quota doesn't allow now. */
export function assertOfficialAllowed(official: OfficialContext): void {
  prepareReports();
  const reason = whyUnavailable(official);
  if (reason) throw refusal(reason, OFFICIAL_UNAVAILABLE + reason);
  // The hint can't be null here: whyUnavailable has just matched it to an installed key.
  const { balance_available, daily_limit, daily_used } = quotaFor(official.keyHint!);
  if (balance_available <= 0) throw refusal('balance_exhausted', '官方模型可用积分不足');
  // A limit of 0 means unlimited. With a limit of 5, a call is refused once 5 points are used.
  if (daily_limit > 0 && daily_used >= daily_limit) {
    throw refusal('daily_limit_reached', '官方模型今日额度已用完');
  }
}

const refusal = (code: string, text: string) => new Refusal(403, text, { code });

function whyUnavailable(official: OfficialContext): string | null {
  const { keyHint, billingModel, endpointId, inputPrice, outputPrice } = official;
  const key = readChannelFile().keys.find(installed => installed.keyHint === keyHint);
  if (!key || !billingModel || !endpointId) return 'official_context_missing';
  // An undefined price becomes NaN and is refused, while null becomes 0 and passes as free.
  if (!(Number(inputPrice) >= 0 && Number(outputPrice) >= 0)) return 'price_unavailable';

  const { confirmed, enabled, billing_status, models } = currentSnapshot();
  if (!confirmed) return 'channel_unconfirmed';
  if (!enabled) return 'disabled_by_company';
  if (billing_status !== 'active') return 'billing_suspended';

  const record = keyRecordOf(keyHint);
  if (!record || record.blocked) return record?.blocked_reason || 'key_unavailable';
  const isOffered = models.some(
    ({ model, endpoint_id }) => model === billingModel && endpoint_id === endpointId,
  );
  if (!isOffered) return 'official_model_withdrawn';
  // The negated comparison makes a date that can't be parsed count as expired.
  if (key.expiresAt && !(Date.parse(key.expiresAt) > Date.now())) return 'key_expired';
  return hasQuarantined(keyHint) ? 'reconciliation_required' : null;
}
