/*
 * Takes in a prepared package under a target id and reports how the app does here. An import waits
 * its turn in one shared line, where the target is chosen, an app that is overwritten is stopped,
 * and `commitImport` puts everything in place. If that fails, the recovery rolls back, and an app
 * that was running is started again. The trial run comes after the turn has ended, so its outcome
 * no longer undoes the import.
 */
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { created, updated } from '../../../../events/apps.ts';
import { t } from '../../../../i18n/index.ts';
import { getAllJobs, getJob } from '../../../../models/job.ts';
import { Lines } from '../../../../shared/lines.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { ImportResult } from '../../../../shared/records/appPackages.ts';
import type { Job } from '../../../../shared/records/jobs.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { changeApp } from '../../authoring/line.ts';
import { verify } from '../../delivery/verify.ts';
import { ensureRunning, status, stop } from '../../programs/index.ts';
import { refusal } from '../../refusals.ts';
import { isRunning, workflowsOf } from '../../workflows/index.ts';
import { takeInLater, tellInstalled } from './afterwards.ts';
import { commitImport, type ImportChoices, type Installed, type Target } from './commit.ts';
import { preparedFolder } from './folders.ts';
import { type AppPackage, readPackage } from './package.ts';
import { _createImportRecovery } from './recovery.ts';

/** One import may need what another one is about to replace. */
const imports = new Lines();

/** Takes in an app that was prepared, with all that comes with it or not at all, and tries whether it works here. */
export async function confirmImport(tmpDir: unknown, choices: ImportChoices = {}): Promise<ImportResult> {
  const { id, isOverwrite } = await imports.run('all', async () => {
    const source = await readPackage(preparedFolder(tmpDir));
    const target = targetOf(source, choices);
    const installed = await changeApp(target.id, () => install(source, target, choices));
    await takeInLater(source, installed);
    tellInstalled(installed);
    (target.isOverwrite ? updated : created)(target.id);
    // The app is stored by now, so a folder that can't be removed must not turn the import into a
    // failure.
    await rm(source.folder, { recursive: true, force: true }).catch(() => {});
    const steps = Array.isArray(source.steps) ? source.steps.length : 0;
    console.log(
      `[AppPackage] 导入完成: ${target.id}（${target.isOverwrite ? '覆盖' : '新建'}），${steps} 步骤`,
    );
    return target;
  });
  // `id` is that of the target: for a copy it differs from the one in the package.
  return { jobId: id, overwritten: isOverwrite, installed: true, ...(await tryOut(id, choices)) };
}

/** Which app it becomes. Whoever has one with the same id says what becomes of that. */
function targetOf({ manifest }: AppPackage, { conflict, keepsData }: ImportChoices): Target {
  const { id } = manifest.app;
  const existing = getJob(id);
  const copy = { id: randomUUID(), isOverwrite: false, goesOn: false };
  // With `notes` here and `Notes` in the package, `getJob` finds nothing but `sharesFolder` is
  // true: the app becomes a copy under a random id, and `keepsData` has no effect.
  if (!existing) return sharesFolder(id) ? copy : { id, isOverwrite: false, goesOn: keepsData === true };
  if (conflict === 'copy') return copy;
  // A missing or unknown choice is refused too, before anything has been changed; the details name
  // the id that is taken.
  if (conflict !== 'overwrite') {
    throw new Refusal(400, t('appPackage.idTaken'), { code: 'APP_ID_TAKEN', details: { appId: id } });
  }
  refuseWhileRunning(existing);
  return { id, isOverwrite: true, goesOn: true };
}

/** Some disks don't tell `A` from `a`: the folder would be that of another app. */
const sharesFolder = (id: string): boolean =>
  getAllJobs().some(job => job.id.toLowerCase() === id.toLowerCase());

/**
 * One running workflow of the app is enough to refuse, even if the app itself rests.
 */
function refuseWhileRunning(app: Job): void {
  const jobs = [app, ...workflowsOf(app).map(({ jobId }) => getJob(jobId))];
  if (jobs.some(isRunning)) throw refusal('runInProgress');
}

/** An app that is replaced doesn't run meanwhile, and goes on if nothing comes of it. */
async function install(source: AppPackage, target: Target, choices: ImportChoices): Promise<Installed> {
  const before = target.isOverwrite ? getJob(target.id) : null;
  // `targetOf` has asked this before `changeApp`; a run may have begun since then.
  if (before) refuseWhileRunning(before);
  // This has to be read before `stop`, or the catch below could not tell whether to start the app
  // again.
  const wasRunning = before !== null && ['starting', 'running'].includes(status(before).status);
  const recovery = _createImportRecovery();
  try {
    if (before) await stop(before);
    const installed = await commitImport(source, target, choices, recovery);
    // It is here now: whoever asks again after a crash gets no second one.
    rmSync(source.path('manifest.json'), { force: true });
    // A failed cleanup is only logged: thrown from here, it would reach the catch below and roll
    // back an import that is already stored.
    await recovery.cleanup().catch(error => console.warn('[AppPackage] 导入备份清理失败:', messageOf(error)));
    return installed;
  } catch (error) {
    // If the rollback fails as well, the joined refusal leaves at this point: neither the cleanup
    // of the backups nor the restart is tried.
    await recovery.rollback().catch(failure => {
      throw joined(error, failure);
    });
    await recovery.cleanup().catch(failure => {
      console.warn('[AppPackage] 恢复备份清理失败:', messageOf(failure));
    });
    // Only now are the old files back for the app to start with. If the start fails, its refusal
    // takes the place of `error` and carries it as the cause.
    if (before && wasRunning) await runAgain(before, error);
    throw error;
  }
}

/** Why nothing was taken in, and why the old state isn't back either. */
const joined = (error: unknown, { message, code, details }: Refusal): Refusal =>
  new Refusal(400, `${messageOf(error)}；${message}`, { code, details, cause: error });

async function runAgain(app: Job, reason: unknown): Promise<void> {
  const { status, error } = await ensureRunning(app, { hold: true });
  if (status !== 'error') return;
  const message = t('appPackage.restartFailed', { reason: messageOf(reason), error });
  throw new Refusal(400, message, { code: 'APP_IMPORT_RESTART_FAILED', cause: reason });
}

type Outcome = Omit<ImportResult, 'jobId' | 'overwritten' | 'installed'>;

async function tryOut(id: string, choices: ImportChoices): Promise<Outcome> {
  // Stands for "not tried" as well as "the trial broke off"; only the latter adds a
  // `verificationError`.
  const unknown = {
    ready: false,
    localReady: false,
    operationalReady: false,
    availability: {},
    verification: null,
  };
  const job = getJob(id);
  if (choices.verify === false || !job) return unknown;
  try {
    const { uiEvidence } = choices;
    const wish = { mode: 'local', hold: true, uiEvidence, skipUi: choices.skipUi === true } as const;
    const verification = await verify(job, wish);
    const { ready, localReady, operationalReady, availability } = verification;
    return { ready, localReady, operationalReady, availability, verification };
  } catch (error) {
    console.warn('[AppPackage] 安装后验收异常:', messageOf(error));
    return { ...unknown, verificationError: messageOf(error) };
  }
}
