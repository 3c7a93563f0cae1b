import type { OfficialChannelStatus } from '../../../server/shared/records/officialChannel.ts';

/** The code under which the backend would refuse a call of an official model now; null when it would not. */
export function whyBlocked({ quota, billing_status }: OfficialChannelStatus): string | null {
  if (!quota) return null;
  if (quota.blocked) return quota.blocked_reason || 'key_unavailable';
  if (billing_status && billing_status !== 'active') return 'billing_suspended';
  if (quota.expires_at && Date.parse(quota.expires_at) <= Date.now()) return 'key_expired';
  if (quota.balance_available <= 0) return 'balance_exhausted';
  return quota.daily_limit > 0 && quota.daily_used >= quota.daily_limit ? 'daily_limit_reached' : null;
}
