/*
 * Checks the shape of an entered key, announces its last six characters in an ordinary heartbeat,
 * and installs the key once the reply has been applied and names that hint. Any refusal before
 * that point leaves the entered key unstored. The exchange also carries whatever usage reports are
 * due, so its reply settles those too.
 */
import { releaseInflight } from '../../../models/officialUsage.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { OfficialChannelStatus } from '../../../shared/records/officialChannel.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { readChannelFile } from '../../../storage/models/index.ts';
import { applyHeartbeat, createHeartbeatPayload, type HeartbeatPayload } from './heartbeat.ts';
import { hintOf, installKey, isOfficialKey, retireKeys, textOrNull } from './keys.ts';
import { records } from './snapshot.ts';
import { getStatus } from './status.ts';
import { currentSnapshot, storeChannel } from './store.ts';

/** Puts a key into use that the user has entered, if the company server knows it; `send` asks it. */
export async function bindKey(
  entered: string,
  send: (payload: HeartbeatPayload) => Promise<unknown>,
): Promise<OfficialChannelStatus> {
  const apiKey = entered.trim();
  if (!isOfficialKey(apiKey)) {
    throw new Refusal(400, '官方 Key 格式不正确', { code: 'invalid_official_key' });
  }
  const keyHint = hintOf(apiKey);
  // Building the payload has already taken reports along, so a failed send must release them
  // before the error goes on.
  const reply = await send(createHeartbeatPayload([keyHint])).catch(error => {
    releaseInflight();
    throw error;
  });
  const applied = applyHeartbeat(reply);
  if (!applied.ok) {
    const details = { general: 'token_unavailable' };
    throw new Refusal(400, '官方模型服务暂不可达', { code: applied.error, details });
  }

  const record = records(isRecord(reply) && reply.keys).find(({ key_hint }) => key_hint === keyHint);
  if (!record) {
    throw new Refusal(400, '企业服务器未识别该官方 Key', { code: 'official_key_not_recognized' });
  }
  const expiresAt = textOrNull(record.expires_at);
  // The file is read only now, because applyHeartbeat may have changed the keys. Without a hint
  // retireKeys retires them all, which leaves the entered key as the active one.
  const keys = installKey(retireKeys(readChannelFile().keys), { keyHint, keyId: null, apiKey, expiresAt });
  storeChannel(keys, currentSnapshot());
  return getStatus();
}
