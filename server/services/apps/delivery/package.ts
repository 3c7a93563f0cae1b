/*
 * Exports the app into a trial folder, inspects the package and has it tried in a clean room. Two
 * stages come out of it: one for making and reading the package, one for how it does elsewhere. If
 * the first fails, the second is the caller's stage for a package that wasn't tried. The trial
 * folder is deleted in either case.
 */
import { rm } from 'node:fs/promises';
import { PreparedFolders } from '../../../shared/archives/index.ts';
import type { VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { normalizeError } from '../logs/index.ts';
import { EXPORTS_DIR, exportAppToFile } from '../packages/export/index.ts';
import { effectiveGrants } from '../permissions/index.ts';
import { verifyPackage } from './cleanRoom.ts';
import { inspectPackage } from './inspectPackage.ts';
import { stage } from './stage.ts';

/** Apart from the packages that somebody has asked for: a backend that is killed may leave one. */
const folders = new PreparedFolders(EXPORTS_DIR, '.trial-');

interface PackageFindings {
  exportable: VerificationStage;
  cleanImport: VerificationStage;
}

/** Makes a package of the app and tries it where nothing else is. */
export async function tryPackage(job: Job, notTried: VerificationStage): Promise<PackageFindings> {
  const folder = folders.next();
  try {
    const { filePath, bytes } = await exportAppToFile(job.id, folder);
    const { entryCount: entries, sha256 } = await inspectPackage(filePath);
    const exportable = stage('passed', 'packed', { bytes, entries, sha256 });
    // The await must stay inside the try: without it `finally` would delete the package while the
    // clean room still needs it. Trouble there comes back as a stage, so the package still counts
    // as exportable.
    return { exportable, cleanImport: await tryElsewhere(job, filePath) };
  } catch (error) {
    const { error: reason } = normalizeError(error);
    return { exportable: stage('failed', 'notPacked', undefined, { reason }), cleanImport: notTried };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function tryElsewhere(job: Job, filePath: string): Promise<VerificationStage> {
  const { runtimeBindings = {}, inputs = [] } = job.appMeta ?? {};
  const { runtimeExternal, network } = effectiveGrants(job);
  // Only inputs with a key and a default are passed on; false, 0 and '' are defaults too, since
  // just undefined is dropped.
  const defaults = inputs.filter(({ key, default: value }) => key && value !== undefined);
  try {
    const result = await verifyPackage({
      filePath,
      externalBindings: runtimeBindings,
      grantedExternal: runtimeExternal,
      inputDefaults: Object.fromEntries(defaults.map(({ key, default: value }) => [key, value])),
      network,
    });
    // The whole result goes along as details both ways, so a failure shows which stage broke
    // elsewhere.
    return result.operationalReady
      ? stage('passed', 'worksElsewhere', result)
      : stage('failed', 'failsElsewhere', result);
  } catch (error) {
    // Reached when no result came at all, for instance because the helper ended early or the
    // import failed.
    return stage('failed', 'noCleanRoom', undefined, { reason: normalizeError(error).error });
  }
}
