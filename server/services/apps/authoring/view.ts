/*
 * Puts together what editors and agents read of an app: the stored record with its gaps filled,
 * the sources from the workspace, and what is allowed at present. Reading back and naming a
 * revision both start from `recordOf`, so a field added there is handed to both. `save` compares
 * such a revision with the one its caller expects and refuses if they differ.
 */
import type { AppPermissions, EffectiveGrants } from '../../../shared/records/appPermissions.ts';
import type { AppRuntime } from '../../../shared/records/appRuntime.ts';
import type { AppInput, AppUi, AppVerification, PublishTexts } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { disk } from '../disk/index.ts';
import type { AppSources } from '../disk/sources.ts';
import { normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { effectiveGrants } from '../permissions/index.ts';
import { readWorkflowSnapshots, type WorkflowSnapshot } from '../workflows/index.ts';
import { shownInputs } from './credentials.ts';

/** What can be written of an app, as its editor and agents read it. */
export interface AuthoringView extends AuthoredRecord, AppSources {
  granted: EffectiveGrants;
  /** Whether agents may operate the page, and whether that waits for the user. */
  browserAuthorization: { declared: boolean; granted: boolean; userActionRequired: boolean };
}

/** What of it is stored in the database. */
interface AuthoredRecord {
  id: string;
  title: string;
  description: string;
  app: PublishTexts;
  inputs: AppInput[];
  ui: AppUi | null;
  runtime: AppRuntime | null;
  verification: AppVerification | null;
  runtimeBindings: Record<string, unknown>;
  permissions: AppPermissions | null;
  containerLibraries: string[];
  containerKbDocs: string[];
  workflows: WorkflowSnapshot[];
}

export async function readBack(job: Job): Promise<{ view: AuthoringView; revision: string }> {
  const stored = recordOf(job);
  const { sources, revision } = await disk.readAuthored(stored, workspaceDir(job.id));
  // Taken from the job, since the stored record deliberately has no `granted` member: the user's
  // choices stay out of what the revision is made from.
  const granted = effectiveGrants(job);
  const declared = stored.permissions?.browser === true;
  // Declared but not granted gives `userActionRequired: true`; a page that declares nothing gets
  // false, even though nothing is granted.
  const browserAuthorization = {
    declared,
    granted: granted.browser,
    userActionRequired: declared && !granted.browser,
  };
  // Later members win, so a source member named like a stored one would replace it.
  return { view: { ...stored, ...sources, granted, browserAuthorization }, revision };
}

/** Names what can be written of the app. What its user allows is no part of it. */
export const authoringRevision = (job: Job): Promise<string> =>
  disk.revise(recordOf(job), workspaceDir(job.id));

export const publishTexts = ({ appMeta }: Job): PublishTexts => ({
  icon: appMeta?.icon || '',
  tagline: appMeta?.tagline || '',
  themeColor: appMeta?.themeColor || '',
  buttonText: appMeta?.buttonText || '',
});

function recordOf(job: Job): AuthoredRecord {
  const meta = job.appMeta ?? {};
  // An empty app title gives way to the job's, because of `||`; elsewhere `??` replaces only null
  // and undefined. A job without `appMeta` thus still gets empty lists, and null for verification
  // and permissions.
  return {
    id: job.id,
    title: meta.title || job.title,
    description: job.description ?? '',
    app: publishTexts(job),
    inputs: shownInputs(job),
    ui: normalizeUi(meta.ui, meta.runtime),
    runtime: normalizeRuntime(meta.runtime),
    verification: meta.verification ?? null,
    runtimeBindings: meta.runtimeBindings ?? {},
    permissions: meta.permissions ?? null,
    containerLibraries: meta.containerLibraries ?? [],
    containerKbDocs: meta.containerKbDocs ?? [],
    workflows: readWorkflowSnapshots(job),
  };
}
