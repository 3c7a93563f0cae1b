import { randomBytes } from 'node:crypto';
import type { PairingReport } from '../types.ts';
import type { DeviceCredentials } from './credentials.ts';
import { signDevicePayload } from './deviceKeys.ts';

const ROLE = 'operator';
const PLATFORM = 'linux';
/** What this side needs to talk to agents, and to be approved. */
const DEFAULT_SCOPES = ['operator.read', 'operator.write', 'operator.pairing'];

const newNonce = () => randomBytes(16).toString('hex');

/** Introduces this device to the gateway, which has sent the nonce. */
export function connectParams(credentials: DeviceCredentials, gatewayToken: string, nonce = newNonce()) {
  const client = { id: 'gateway-client', version: '1.0.0', platform: PLATFORM, mode: 'backend' };
  // More rights than were granted would have to be approved anew.
  const scopes = credentials.scopes?.length ? credentials.scopes : DEFAULT_SCOPES;
  return {
    minProtocol: 3,
    maxProtocol: 4,
    client,
    role: ROLE,
    scopes,
    auth: gatewayToken ? { token: gatewayToken } : {},
    locale: 'zh-CN',
    userAgent: 'Morlith-Dashboard/1.0.0',
    device: prove(credentials, { client, scopes, token: gatewayToken, nonce }),
  };
}

/** Asks the gateway's operator to approve this device. */
export function pairingParams(
  credentials: DeviceCredentials,
  { name, gatewayToken, nonce = newNonce() }: { name: string; gatewayToken: string; nonce?: string },
) {
  const token = credentials.deviceToken || gatewayToken;
  const client = { id: 'cli', mode: 'cli' };
  const { id, ...proof } = prove(credentials, { client, scopes: DEFAULT_SCOPES, token, nonce });
  const device = { id, displayName: `Morlith Dashboard - ${name}`, ...proof };
  return { device, role: ROLE, scopes: DEFAULT_SCOPES };
}

/** Tells the user how to approve this device; without the id of a request, it has to be looked up. */
export function pairingReport(
  { device }: ReturnType<typeof pairingParams>,
  requestId?: string,
): PairingReport {
  const { id: deviceId, signature, nonce, signedAt } = device;
  const message = requestId
    ? `请在Gateway端执行: openclaw devices approve ${requestId}`
    : `请在Gateway端执行：openclaw devices list 查看请求，找到 Device ID 为 ${deviceId} 的那条，然后用 openclaw devices approve <requestId> 批准`;
  return { deviceId, requestId: requestId ?? deviceId, message, signature, nonce, signedAt };
}

interface Claim {
  client: { id: string; mode: string };
  scopes: string[];
  token: string;
  nonce: string;
}

function prove({ deviceId, publicKey, privateKey }: DeviceCredentials, claim: Claim) {
  const { client, scopes, token, nonce } = claim;
  const signedAt = Date.now();
  const payload = {
    deviceId,
    clientId: client.id,
    clientMode: client.mode,
    role: ROLE,
    scopes,
    signedAtMs: signedAt,
    token,
    nonce,
    platform: PLATFORM,
  };
  return { id: deviceId, publicKey, signature: signDevicePayload(payload, privateKey), signedAt, nonce };
}
