import { openUsageOf } from '../../../models/officialUsage.ts';
import type { OfficialQuota } from '../../../shared/records/officialChannel.ts';
import { today } from './snapshot.ts';
import { currentSnapshot } from './store.ts';

/** Points for 1000 tokens. Older books name them as the company server does. */
interface Price {
  in?: number | null;
  out?: number | null;
  input_price?: number | null;
  output_price?: number | null;
}

/** What a usage costs, rounded up; nothing when the price is unknown. */
export function pointsOf(price: Price, tokensIn: number, tokensOut: number): number {
  const input = Number(price.in === undefined ? price.input_price : price.in);
  const output = Number(price.out === undefined ? price.output_price : price.out);
  if (!(input >= 0 && output >= 0)) return 0;
  const points = Math.ceil((tokensIn * input + tokensOut * output) / 1000);
  return Number.isSafeInteger(points) && points >= 0 ? points : 0;
}

export function keyRecordOf(keyHint: string | null) {
  return currentSnapshot().keys.find(record => record.key_hint === keyHint);
}

/** What the company server leaves to a key, less what was used since. */
export function quotaFor(keyHint: string): OfficialQuota {
  const day = today();
  // A key that the company doesn't know any more has no points either, but nobody could recharge it.
  const record = keyRecordOf(keyHint) ?? { blocked: true };
  let used = 0;
  let usedToday = 0;
  for (const { hour, priceJson, tokensIn, tokensOut } of openUsageOf(keyHint)) {
    const points = pointsOf(JSON.parse(priceJson), tokensIn, tokensOut);
    used += points;
    if (hour.startsWith(day)) usedToday += points;
  }
  return {
    balance_available: (Number(record.balance_available) || 0) - used,
    daily_limit: Number(record.daily_limit) || 0,
    daily_used: (record.told_on === day ? Number(record.daily_used) || 0 : 0) + usedToday,
    blocked: Boolean(record.blocked),
    blocked_reason: record.blocked_reason ?? null,
    expires_at: record.expires_at ?? null,
  };
}
