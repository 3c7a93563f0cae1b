import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { APP_DIR, DATA_DIR } from '../../config.ts';
import { readMemberIdentity } from '../../models/memberIdentity.ts';
import { isNoSuchFile } from '../../shared/isNoSuchFile.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { AppConfig } from '../../shared/records/config.ts';
import { newTaskId } from '../../shared/taskId.ts';
import { readJsonFile } from '../../storage/jsonFile.ts';

const INSTANCE_ID_FILE = join(DATA_DIR, '.instance-id');

export const CLIENT_VERSION = String(
  readJsonFile<{ version?: string }>(join(APP_DIR, 'package.json'), () => ({})).version ?? '',
);
export const CLIENT_PLATFORM = clientPlatform(process.platform, process.arch);

export interface CompanyCredentials {
  serverUrl: string;
  instanceId: string;
  /** What a request carries to say who asks, */
  headers: Record<string, string>;
  /** and what the body of an exchange says, too. */
  body: { device_token: string; member_id: string };
}

/** With what this workbench speaks to its company's server; null when it belongs to none. */
export function getRequestAuth(settings?: AppConfig['companyServer'] | null): CompanyCredentials | null {
  try {
    const identity = readMemberIdentity();
    if (!identity?.device_token) return null;
    const { device_token, member_id, instance_id: instanceId } = identity;
    const serverUrl = withoutEndSlashes(identity.server_url);
    const isMeant = !settings?.serverUrl || withoutEndSlashes(settings.serverUrl) === serverUrl;
    // A copied data directory doesn't speak for the installation that it came from.
    if (!serverUrl || !isMeant || instanceId !== getInstanceId()) return null;
    const headers = {
      'x-device-token': device_token,
      'x-member-id': member_id,
      'x-instance-id': instanceId,
    };
    return { serverUrl, instanceId, headers, body: { device_token, member_id } };
  } catch (error) {
    console.warn('[Company] The member identity could not be read:', messageOf(error));
    return null;
  }
}

/** What names this installation to the company server. The shell may ask at the same time: who comes first wins. */
export function getInstanceId(): string {
  const stored = readInstanceId();
  if (stored) return stored;
  // An empty file is what a full disk or a sudden end left of the first attempt.
  if (stored === '') rmSync(INSTANCE_ID_FILE, { force: true });
  const created = newTaskId('inst');
  try {
    writeFileSync(INSTANCE_ID_FILE, created, { flag: 'wx' });
    return created;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    return readInstanceId() || created;
  }
}

function readInstanceId(): string | null {
  try {
    return readFileSync(INSTANCE_ID_FILE, 'utf8').trim();
  } catch (error) {
    if (isNoSuchFile(error)) return null;
    throw error;
  }
}

export const withoutEndSlashes = (url: string) => url.replace(/\/+$/, '');

export function clientPlatform(platform: NodeJS.Platform, arch: string): string {
  if (platform === 'darwin') return arch === 'arm64' ? 'mac-arm64' : 'mac-x64';
  return platform === 'win32' ? 'win' : platform;
}
