/*
 * Waits for a job from the parent process, imports the package, verifies the imported app and
 * sends the outcome back. Success, failure, a shutdown message and a lost parent all leave through
 * the same ending, which shuts the app's programs down once and then exits. A shutdown that comes
 * while a job is running exits without an answer.
 */
import { IS_CLEAN_ROOM } from '../../../config.ts';
import { setLocale, t } from '../../../i18n/index.ts';
import { makeDataFolders } from '../../../lifecycle/dataDirectory.ts';
import { initDb } from '../../../models/db.ts';
import { getJob } from '../../../models/job.ts';
import { normalizeError } from '../logs/index.ts';
import { confirmImport } from '../packages/import/confirm.ts';
import { prepareImport } from '../packages/import/prepare.ts';
import { shutdown } from '../programs/index.ts';
import type { CleanRoomAnswer, CleanRoomJob, CleanRoomResult } from './cleanRoom.ts';
import { verify } from './verify.ts';

// A program of its own: it takes in one package and says whether it works.

let ending: Promise<unknown> | null = null;

process.on('message', (message: CleanRoomJob | { type: 'shutdown' } | null) => {
  // A job is recognised by having no `type`; a field of that name in CleanRoomJob would make each
  // job end the process.
  if (!message || 'type' in message) void end(0);
  else void work(message);
});
process.on('disconnect', () => end(0));

async function work(job: CleanRoomJob): Promise<void> {
  setLocale(job.locale);
  try {
    const result = await tryOut(job);
    await end(0, { success: true, result });
  } catch (error) {
    const { code = 'CLEAN_ROOM_FAILED' } = error as { code?: string };
    await end(1, { success: false, error: normalizeError(error, { code }) });
  }
}

async function tryOut(job: CleanRoomJob): Promise<CleanRoomResult> {
  // Refuses before any folder, database or import is touched, since those would otherwise be the
  // ones of a normal data directory.
  if (!IS_CLEAN_ROOM) throw new Error(t('appVerification.cleanRoomUsed'));
  makeDataFolders();
  initDb();
  const { tmpDir } = await prepareImport(job.filePath);
  const { jobId, installed } = await confirmImport(tmpDir, {
    conflict: 'copy',
    verify: false,
    runtimeBindings: job.externalBindings,
    inputDefaults: job.inputDefaults,
    grantedPermissions: { runtimeExternal: job.grantedExternal, ...(job.network && { network: true }) },
  });
  // The programs are held running after this and stop in `end`. Without a page, readiness rests on
  // the programs and the declared checks that aren't of kind 'ui'.
  const verification = await verify(getJob(jobId)!, { mode: 'local', hold: true, skipUi: true });
  return { appId: jobId, installed, operationalReady: verification.operationalReady, verification };
}

/** Ends the programs of the app first, and leaves once the answer is on its way. */
async function end(code: number, answer?: CleanRoomAnswer): Promise<void> {
  // Later callers wait for the same shutdown, and one that fails still lets the process exit.
  ending ??= shutdown().catch(() => {});
  await ending;
  // Exiting before the send has called back could lose the answer.
  if (answer && process.connected) process.send!(answer, () => process.exit(code));
  else process.exit(code);
}
