import { isRecord } from '../../../shared/isRecord.ts';
import type {
  OfficialChannelSnapshot,
  OfficialKeyRecord,
  OfficialModel,
} from '../../../shared/records/officialChannel.ts';

/** The UTC day, by which the company counts. */
export const today = () => new Date().toISOString().slice(0, 10);

/** What a reply of the company server says of the channel; replacement keys are left out. */
export function readSnapshot(reply: Record<string, unknown>): OfficialChannelSnapshot {
  return {
    enabled: Boolean(reply.enabled),
    confirmed: reply.confirmed === true,
    recharge_enabled: Boolean(reply.recharge_enabled),
    billing_mode: textOr(reply.billing_mode, 'team'),
    billing_status: textOr(reply.billing_status, 'unknown'),
    models: records(reply.models).filter(isNamed) as unknown as OfficialModel[],
    keys: records(reply.keys).map(
      ({ new_api_key: _, ...record }): OfficialKeyRecord => ({ ...record, told_on: today() }),
    ),
    last_sync_at: textOr(reply.last_sync_at, null),
    token_unavailable: Boolean(reply.token_unavailable),
    error: textOr(reply.error, null),
    sync_error: textOr(reply.sync_error, null),
  };
}

/** The part that doesn't change with every answer. */
export function lastingPart(snapshot: OfficialChannelSnapshot): OfficialChannelSnapshot {
  return {
    ...snapshot,
    keys: snapshot.keys.map(({ key_hint, daily_limit, blocked, blocked_reason, expires_at }) => ({
      key_hint,
      daily_limit,
      blocked,
      blocked_reason,
      expires_at,
    })),
    last_sync_at: null,
    token_unavailable: false,
    error: null,
    sync_error: null,
  };
}

export function asUnavailable(snapshot: OfficialChannelSnapshot, reason: string): OfficialChannelSnapshot {
  const sync_error = reason.slice(0, 100) || 'unreachable';
  return { ...snapshot, token_unavailable: true, error: 'token_unavailable', sync_error };
}

/** The gateway would start for no model at all if one of them had no name. */
function isNamed({ model, endpoint_id }: Record<string, unknown>): boolean {
  return [model, endpoint_id].every(name => typeof name === 'string' && name !== '');
}

export const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

function textOr<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return typeof value === 'string' && value !== '' ? value : fallback;
}
