/*
 * Checks an untyped patch field by field and builds new settings from it, handing bindings back
 * separately because they belong to the state.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { Dictionary } from '../dictionary.ts';
import { dictionary } from '../dictionary.ts';
import { readAgents, readIds } from '../patches.ts';
import { refusal } from '../refusals.ts';
import type { WeixinSettings, WeixinState } from './records.ts';

/** What the user has changed; a patch of which a part is wrong changes nothing. */
export function configured(
  settings: WeixinSettings,
  patch: Record<string, unknown>,
): { settings: WeixinSettings; bindings?: WeixinState['bindings'] } {
  // Fields are replaced on this copy, so a throw further down leaves the caller's settings
  // untouched.
  const next = { ...settings };
  if (patch.agents !== undefined) next.agents = readAgents(patch.agents);
  if (patch.allowFrom !== undefined) next.allowFrom = readIds('allowFrom', patch.allowFrom);
  for (const name of ['pendingMaxAttempts', 'pendingMaxAgeHours'] as const) {
    if (patch[name] === undefined) continue;
    const value = Number(patch[name]);
    // Negated so that NaN fails too: "abc", null (0) and Infinity are refused, while "2.5" is
    // stored as 2.5.
    if (!(value > 0 && value < Number.POSITIVE_INFINITY)) throw refusal('weixinNotPositive', { name });
    next[name] = value;
  }
  // An absent key means bindings weren't in the patch; an empty object would mean none.
  if (patch.bindings === undefined) return { settings: next };
  if (!isRecord(patch.bindings)) throw refusal('bindingsNoObject');
  return { settings: next, bindings: dictionary(patch.bindings) as Dictionary<{ agentId: string }> };
}
