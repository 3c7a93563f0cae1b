import type { OfficialKey } from '../../../storage/models/index.ts';
import { records } from './snapshot.ts';

const MAX_KEY_CHARS = 1024;
const HINT_CHARS = 6;

export function isOfficialKey(value: unknown): value is string {
  return typeof value === 'string' && /^\S+$/.test(value) && value.length <= MAX_KEY_CHARS;
}

export const hintOf = (key: string) => key.slice(-HINT_CHARS);

/** Puts a key into use, in the place of the one with the same hint or else as the newest. */
export function installKey(
  keys: OfficialKey[],
  { keyHint, keyId, apiKey, expiresAt }: Omit<OfficialKey, 'status' | 'installedAt'>,
): OfficialKey[] {
  const known = keys.find(key => key.keyHint === keyHint);
  // The company server may send the same key again and again; only a new one is worth a new gateway.
  const installedAt = known?.apiKey === apiKey ? known.installedAt : new Date().toISOString();
  const installed: OfficialKey = { keyHint, keyId, apiKey, expiresAt, status: 'active', installedAt };
  return known ? keys.map(key => (key === known ? installed : key)) : [installed, ...keys];
}

/** Retired keys stay, for the calls that still go on with them. Without a hint all keys retire. */
export function retireKeys(keys: OfficialKey[], keyHint?: unknown): OfficialKey[] {
  return keys.map(key =>
    keyHint === undefined || key.keyHint === keyHint ? { ...key, status: 'retiring' } : key,
  );
}

/** Takes over how long keys hold now, and those with which a reply replaces others; `received` are all that it has sent. */
export function replaceKeys(stored: OfficialKey[], reply: Record<string, unknown>) {
  let keys = stored;
  const received = new Set<string>();
  for (const record of records(reply.keys)) {
    const { key_hint, expires_at, new_api_key: apiKey, new_key_hint: keyHint } = record;
    if (expires_at !== undefined) {
      const expiresAt = textOrNull(expires_at);
      keys = keys.map(key => (key.keyHint === key_hint ? { ...key, expiresAt } : key));
    }
    if (!isOfficialKey(apiKey) || typeof keyHint !== 'string' || !keyHint) continue;
    keys = installKey(retireKeys(keys, key_hint ?? null), {
      keyHint,
      keyId: textOrNull(record.new_key_id),
      apiKey,
      expiresAt: textOrNull(record.new_expires_at),
    });
    received.add(keyHint);
  }
  return { keys, received: keys.filter(({ keyHint }) => received.has(keyHint)) };
}

export const textOrNull = (value: unknown) => (value ? String(value) : null);
