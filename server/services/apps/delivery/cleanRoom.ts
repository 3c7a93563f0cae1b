/*
 * Tries a package in a helper process that gets a new folder as its data directory, one job
 * message and a limited time. The wait ends with the helper's answer, with the end of its process,
 * or with a job that couldn't be sent. A timeout has no outcome of its own: it makes the process
 * end, which then settles the wait. Whatever happens, the helper is gone before its folder is
 * removed.
 */
import { mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { APP_PLATFORM, programEnvironment } from '../../../config.ts';
import { currentLocale, t } from '../../../i18n/index.ts';
import { PreparedFolders } from '../../../shared/archives/index.ts';
import { startHelper } from '../../../shared/programs/helperProgram.ts';
import type { VerificationResult } from '../../../shared/records/apps.ts';
import type { Locale } from '../../../shared/records/config.ts';

const DEFAULT_PATIENCE_MS = 120_000;
const FAREWELL_MS = 3000;
const MAX_LAST_WORDS = 500;

const folders = new PreparedFolders(tmpdir(), 'vnxapp-clean-room-data-');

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
  // Of the surrounding environment just these three are handed on here; the temporary folder lies
  // inside the data folder, so both are removed together.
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
  // An early end resolves to a failed answer instead of rejecting, so the race below gets one
  // shape from both sides. With code 1 and no output the reason stands alone; otherwise up to 500
  // characters from the end of the output follow it.
  const ended = helper.ended.then(async ({ code, signal }) => {
    const words = (await helper.lastWords()).trim().slice(-MAX_LAST_WORDS);
    const reason = t('appVerification.cleanRoomEnded', { reason: signal ?? `code ${code}` });
    return { success: false as const, error: { error: words ? `${reason}: ${words}` : reason } };
  });
  // 5,000 becomes 10,000 and 600,000 becomes 180,000; without a wish it is 120,000.
  const patience = Math.min(Math.max(timeoutMs ?? DEFAULT_PATIENCE_MS, 10_000), 180_000);
  // Asks the helper to shut down first, so that it can end the app's programs, and kills it three
  // seconds later. Neither timer keeps this process alive.
  const timer = setTimeout(() => {
    helper.process.send?.({ type: 'shutdown' }, () => {});
    setTimeout(helper.kill, FAREWELL_MS).unref();
  }, patience).unref();
  try {
    // The path is made absolute here, so it doesn't depend on the helper's working directory.
    const message: CleanRoomJob = { ...job, filePath: resolve(job.filePath), locale: currentLocale() };
    helper.process.send?.(message, error => error && answered.reject(error));
    const answer = await Promise.race([answered.promise, ended]);
    if (answer.success) return answer.result;
    throw new Error(answer.error.error || t('appVerification.cleanRoomSilent'));
  } finally {
    clearTimeout(timer);
    helper.kill();
    // Removing the folder sooner could collide with a helper that still writes there.
    await helper.ended;
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
