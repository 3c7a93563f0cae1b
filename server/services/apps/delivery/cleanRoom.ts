import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { APP_PLATFORM, programEnvironment } from '../../../config.ts';
import { currentLocale, t } from '../../../i18n/index.ts';
import { inspectArchive, openArchive, PreparedFolders, unpack } from '../../../shared/archives/index.ts';
import { startHelper } from '../../../shared/helperProgram.ts';
import type { RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import type { VerificationResult } from '../../../shared/records/apps.ts';
import type { Locale } from '../../../shared/records/config.ts';
import { disk } from '../disk/index.ts';

const MAX_MANIFEST_BYTES = 1024 ** 2;
const DEFAULT_PATIENCE_MS = 120_000;
const FAREWELL_MS = 3000;
const MAX_LAST_WORDS = 500;

const folders = new PreparedFolders(tmpdir(), 'vnxapp-clean-room-data-');

export interface PackageInspection {
  entryCount: number;
  bytes: number;
  sha256: string;
  formatVersion: number;
  availability: RuntimeAvailability;
}

/** Reads a package as whoever gets it will. */
export async function inspectPackage(file: string): Promise<PackageInspection> {
  const { entries, bytes, sha256 } = await inspectArchive(file);
  const entry = entries.find(({ path, type }) => path === 'manifest.json' && type === 'File');
  if (!entry || entry.bytes > MAX_MANIFEST_BYTES) throw new Error(t('appVerification.noManifest'));
  const folder = await mkdtemp(join(tmpdir(), 'vnxapp-manifest-'));
  try {
    using archive = await openArchive(file);
    await unpack(archive, folder, path => path === entry.path);
    const manifest = JSON.parse(await readFile(join(folder, entry.path), 'utf8'));
    const { errors, availability } = await disk.validate(manifest, { importMode: true }, currentLocale());
    if (errors[0]) throw new Error(errors[0]);
    return { entryCount: entries.length, bytes, sha256, formatVersion: manifest.formatVersion, availability };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

export interface CleanRoomJob {
  filePath: string;
  /** What the user has chosen and allowed for the app that the package was made of. */
  externalBindings: Record<string, unknown>;
  grantedExternal: string[];
  inputDefaults: Record<string, unknown>;
  network: boolean;
  locale: Locale;
}

export interface CleanRoomResult {
  appId: string;
  installed: boolean;
  operationalReady: boolean;
  verification: VerificationResult;
}

export type CleanRoomAnswer =
  { success: true; result: CleanRoomResult } | { success: false; error: { error?: string } };

/**
 * Takes a package in where nothing else is, in a process of its own with a fresh data directory, and tries whether it
 * works there.
 */
export async function verifyPackage(
  job: Omit<CleanRoomJob, 'locale'>,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<CleanRoomResult> {
  const folder = folders.next();
  const temporary = join(folder, 'tmp');
  await mkdir(temporary, { recursive: true, mode: 0o700 });
  const { PATH = '', HOME = '', SYSTEMROOT = '' } = programEnvironment();
  const helper = startHelper('services/apps/delivery/cleanRoomWorker.ts', {
    isQuiet: true,
    env: {
      PATH,
      HOME,
      SYSTEMROOT,
      TEMP: temporary,
      TMP: temporary,
      VANTREL_DATA_DIR: folder,
      VNXAPP_CLEAN_ROOM: '1',
      ...(APP_PLATFORM && { VANTREL_APP_PLATFORM: APP_PLATFORM }),
    },
  });
  const answered = Promise.withResolvers<CleanRoomAnswer>();
  helper.process.once('message', answer => answered.resolve(answer as CleanRoomAnswer));
  const ended = helper.ended.then(async ({ code, signal }) => {
    const words = (await helper.lastWords()).trim().slice(-MAX_LAST_WORDS);
    const reason = t('appVerification.cleanRoomEnded', { reason: signal ?? `code ${code}` });
    return { success: false as const, error: { error: words ? `${reason}: ${words}` : reason } };
  });
  const patience = Math.min(Math.max(timeoutMs ?? DEFAULT_PATIENCE_MS, 10_000), 180_000);
  const timer = setTimeout(() => {
    helper.process.send?.({ type: 'shutdown' }, () => {});
    setTimeout(helper.kill, FAREWELL_MS).unref();
  }, patience).unref();
  try {
    const message: CleanRoomJob = { ...job, filePath: resolve(job.filePath), locale: currentLocale() };
    helper.process.send?.(message, error => error && answered.reject(error));
    const answer = await Promise.race([answered.promise, ended]);
    if (answer.success) return answer.result;
    throw new Error(answer.error.error || t('appVerification.cleanRoomSilent'));
  } finally {
    clearTimeout(timer);
    helper.kill();
    await helper.ended;
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
