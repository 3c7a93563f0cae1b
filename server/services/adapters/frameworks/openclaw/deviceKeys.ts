import { createHash, createPublicKey, generateKeyPairSync, sign } from 'node:crypto';

/** What stands before the key itself in the DER form of a public Ed25519 key. */
const ED25519_PREFIX = Buffer.from('302a300506032b6570032100', 'hex');

/** Both in PEM text. */
export interface KeyPair {
  publicKey: string;
  privateKey: string;
}

/** What the gateway wants to see signed. */
export interface DevicePayload {
  deviceId: string;
  clientId: string;
  clientMode: string;
  role: string;
  scopes: readonly string[];
  signedAtMs: number;
  token: string;
  nonce: string;
  platform?: string;
  deviceFamily?: string;
}

export function generateKeyPair(): KeyPair {
  return generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
}

/** Whether the keys belong together; files that can't hold keys fail. */
export function isKeyPair({ publicKey, privateKey }: KeyPair): boolean {
  return createPublicKey(privateKey).equals(createPublicKey(publicKey));
}

/** The gateway works the id out by the same rule. */
export function computeDeviceId(publicKey: string): string {
  const der = createPublicKey(publicKey).export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(der.subarray(ED25519_PREFIX.length)).digest('hex');
}

export function signDevicePayload(payload: DevicePayload, privateKey: string): string {
  const { deviceId, clientId, clientMode, role, scopes, signedAtMs, token, nonce } = payload;
  const { platform = '', deviceFamily = '' } = payload;
  const client = [deviceId, clientId, clientMode, role, scopes.join(',')];
  const text = ['v3', ...client, signedAtMs, token, nonce, platform, deviceFamily].join('|');
  return sign(null, Buffer.from(text), privateKey).toString('base64url');
}
