import { runTransaction } from '../../../models/db.ts';
import { getJob, updateJob } from '../../../models/job.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { startChange } from '../files/change.ts';
import { normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { effectiveGrants } from '../permissions/index.ts';
import { permissionsChanged, programsChanged, renewPrograms, stop } from '../programs/index.ts';
import { refusal } from '../refusals.ts';
import { invalidate } from '../verification/index.ts';
import { aliasesOf } from '../workflows/index.ts';
import { valuesForPrograms } from './credentials.ts';
import {
  type AuthoringPayload,
  checkBundledPage,
  checkDeclaration,
  checkPackage,
  type Draft,
  readDraft,
} from './draft.ts';
import { prepareFiles } from './files.ts';
import { changeApp, publishedApp } from './line.ts';
import { savedMeta } from './meta.ts';
import { authoringRevision } from './view.ts';

/** Saves an app and answers its new revision. */
export const saveContainer = (appId: string, payload: AuthoringPayload): Promise<string> =>
  changeApp(appId, async () => {
    await save(publishedApp(appId), payload);
    return authoringRevision(publishedApp(appId));
  });

/** Refuses a change that was made on an older state of the app. */
export async function assertAuthoringRevision(job: Job, expected: unknown): Promise<void> {
  if (expected === undefined) return;
  const currentRevision = await authoringRevision(job);
  if (expected !== currentRevision)
    throw refusal('revisionConflict', { status: 409, details: { currentRevision } });
}

/**
 * The save itself, for who has the app to himself. Files and record become the new ones together, or not at all;
 * `storeMore` stores what belongs to them.
 */
export async function save(job: Job, payload: AuthoringPayload, storeMore?: () => void): Promise<void> {
  await assertAuthoringRevision(job, payload.expectedRevision);
  const { id } = job;
  const stored = job.appMeta ?? {};
  const draft = readDraft(payload, {
    id,
    title: typeof payload.title === 'string' ? payload.title : job.title,
    aliases: stored.container === true ? aliasesOf(job) : undefined,
  });
  checkDeclaration(draft);
  const folder = workspaceDir(id);
  // An app may name its page before the files are there; until then it can be saved all the same.
  const allowMissingPage = namesSamePage(draft, stored);
  if (!allowMissingPage) checkBundledPage(draft, folder);

  const change = await startChange(folder);
  let hasOtherPrograms: boolean;
  try {
    hasOtherPrograms = await prepareFiles(change, folder, draft, payload);
    await change.install();
    await checkPackage(draft, { folder, allowMissingPage, meta: savedMeta(stored, draft, payload) });
    runTransaction(() => {
      store(id, draft, payload);
      storeMore?.();
      change.keep();
    });
  } finally {
    await change.close();
  }
  await tellPrograms(stored, hasOtherPrograms, getJob(id));
}

function namesSamePage({ ui }: Draft, { ui: stored, runtime }: AppMeta): boolean {
  const before = normalizeUi(stored, runtime);
  return ui?.type === 'web' && ui.source === 'bundled' && before?.entry === ui.entry;
}

/** The user may have allowed something while the files were written, and others may have written the record. */
function store(id: string, draft: Draft, payload: AuthoringPayload): void {
  const meta = savedMeta(publishedApp(id).appMeta!, draft, payload);
  const { description } = payload;
  updateJob(id, {
    appMeta: meta,
    ...(description !== undefined && { description: String(description ?? '') }),
  });
}

/** What runs of the app has to end or to start anew. */
async function tellPrograms(before: AppMeta, hasOtherFiles: boolean, job: Job | null): Promise<void> {
  if (!job) return;
  const now = job.appMeta ?? {};
  // What is stored may say the same in an older form, or more briefly.
  const differ = (read: (meta: AppMeta) => unknown) =>
    JSON.stringify(read(before) ?? null) !== JSON.stringify(read(now) ?? null);
  const isAllowedOther = differ(appMeta => effectiveGrants({ appMeta }));
  const isOther =
    differ(meta => normalizeRuntime(meta.runtime)) || differ(meta => meta.runtimeBindings ?? {});
  invalidate(job.id, 'authoring_changed');
  if (before.runtime && !now.runtime) await stop(job);
  else if (isAllowedOther) await permissionsChanged(job);
  else if (hasOtherFiles || isOther) programsChanged(job.id);
  else if (differ(valuesForPrograms)) renewPrograms(job);
}
