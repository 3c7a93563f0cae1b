import { existsSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/messageOf.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { readJsonFile, replaceFiles } from '../../../../storage/jsonFile.ts';
import { computeDeviceId, generateKeyPair, isKeyPair, type KeyPair } from './deviceKeys.ts';

const FILES = { device: 'device.json', privateKey: 'device-private.pem', auth: 'device-auth.json' };

/** How this computer proves to a gateway who it is. */
export interface DeviceCredentials extends KeyPair {
  deviceId: string;
  /** What the gateway has issued for this device, */
  deviceToken?: string;
  /** and the rights that it has granted with it. */
  scopes?: string[];
}

interface DeviceFile {
  publicKeyPem: string;
  /** In place of that. */
  publicKey: string;
}

interface AuthFile {
  deviceId: string;
  tokens: { operator?: { token?: string; scopes?: string[] } };
  /** In place of the operator's. */
  token: string;
}

/**
 * The identity of one adapter, beside that of the user's own OpenClaw. The files are read and written at the moment
 * of each call.
 */
export class CredentialManager {
  readonly #name: string;
  readonly #folder: string;

  constructor(name: string) {
    if (!canNameFile(name))
      throw new Error(`An adapter can't be called "${name}": its name becomes a folder`);
    this.#name = name;
    this.#folder = join(homedir(), '.openclaw', 'identity', name);
  }

  loadOrCreateDeviceCredentials(): DeviceCredentials {
    const keys = this.#loadKeys();
    if (!keys) return this.#createDevice();
    const { deviceId, ...granted } = this.#loadGrant();
    if (deviceId) this.#log(`Using paired device: ${deviceId}`);
    return { ...keys, ...granted, deviceId: deviceId || computeDeviceId(keys.publicKey) };
  }

  /** Keeps what the gateway has granted; if that fails, it still serves until the end of this process. */
  saveDeviceToken({ deviceId, deviceToken: token, scopes }: DeviceCredentials): void {
    const operator = { token, role: 'operator', scopes, updatedAtMs: Date.now() };
    try {
      this.#write({ [FILES.auth]: toJson({ version: 1, deviceId, tokens: { operator } }) });
    } catch (error) {
      this.#log(`The device token could not be saved: ${messageOf(error)}`);
    }
  }

  clearAllCredentials(): void {
    for (const file of Object.values(FILES)) rmSync(join(this.#folder, file), { force: true });
  }

  #createDevice(): DeviceCredentials {
    const keys = generateKeyPair();
    const { publicKey: publicKeyPem, privateKey: privateKeyPem } = keys;
    const deviceId = computeDeviceId(publicKeyPem);
    // What was granted to another key is worth nothing, and would pass its id on to this one.
    this.clearAllCredentials();
    this.#write({
      [FILES.device]: toJson({ version: 1, deviceId, publicKeyPem, privateKeyPem }),
      [FILES.privateKey]: privateKeyPem,
    });
    this.#log(`Created new device: ${deviceId}`);
    return { ...keys, deviceId };
  }

  /** Null without a whole pair, as after a crash between its two files. */
  #loadKeys(): KeyPair | null {
    const device = this.#read<DeviceFile>(FILES.device);
    const publicKey = device.publicKeyPem || device.publicKey;
    const file = join(this.#folder, FILES.privateKey);
    const privateKey = existsSync(file) && readFileSync(file, 'utf8');
    if (!publicKey || !privateKey) return null;
    try {
      return isKeyPair({ publicKey, privateKey }) ? { publicKey, privateKey } : null;
    } catch {
      this.#log('The device keys are damaged');
      return null;
    }
  }

  #loadGrant(): Partial<DeviceCredentials> {
    const { deviceId, token, tokens } = this.#read<AuthFile>(FILES.auth);
    const operator = tokens?.operator;
    const scopes = Array.isArray(operator?.scopes) ? operator.scopes : undefined;
    return { deviceId: operator?.token && deviceId, deviceToken: operator?.token || token, scopes };
  }

  #read<Content extends object>(file: string): Partial<Content> {
    return readJsonFile(join(this.#folder, file), () => ({}));
  }

  #write(files: Record<string, string>): void {
    const entries = Object.entries(files);
    replaceFiles(
      entries.map(([file, content]) => ({ file: join(this.#folder, file), content, ownerOnly: true })),
    );
  }

  #log(text: string): void {
    console.log(`[OpenClaw:${this.#name}] ${text}`);
  }
}

const toJson = (value: object) => JSON.stringify(value, null, 2);
