import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import type { OfficialChannelSnapshot } from '../../shared/records/officialChannel.ts';
import { readJsonFile, writeJsonFile } from '../jsonFile.ts';

/**
 * The keys of the official model channel, which are nowhere else but in the gateway's own configuration. The gateway
 * restarts when this file changes, so what is new with every answer of the company server has no place in it.
 */
export const CHANNEL_FILE = join(CONFIG_DIR, 'token-channel.json');

export interface OfficialKey {
  keyHint: string;
  /** The company server's id of a replacement key; null for one that the user has entered. */
  keyId: string | null;
  apiKey: string;
  /** ISO 8601. */
  expiresAt: string | null;
  status: 'active' | 'retiring';
  installedAt: string;
}

export interface ChannelFile {
  version: 1;
  /** The newest first. */
  keys: OfficialKey[];
  snapshot: Partial<OfficialChannelSnapshot>;
}

export function readChannelFile(): ChannelFile {
  const { keys, snapshot } = readJsonFile<Partial<ChannelFile>>(CHANNEL_FILE, () => ({}));
  return { version: 1, keys: Array.isArray(keys) ? keys : [], snapshot: snapshot ?? {} };
}

/** Answers whether there was anything new to write. */
export function writeChannelFile(content: ChannelFile): boolean {
  if (JSON.stringify(content) === JSON.stringify(readChannelFile())) return false;
  writeJsonFile(CHANNEL_FILE, content, { ownerOnly: true });
  return true;
}

/** The key with this hint, or without one the key in use. */
export function getOfficialKey(keyHint?: string | null): string | null {
  const { keys } = readChannelFile();
  const key = keys.find(key => (keyHint ? key.keyHint === keyHint : key.status === 'active'));
  return key?.apiKey ?? null;
}
