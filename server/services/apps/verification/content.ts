import type { AppManifest } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { slowDisk } from '../disk/index.ts';
import { formatVersionFor, normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { FORMAT } from '../validator/format.ts';
import { workflowsOf } from '../workflows/index.ts';

/** What a package would say of the app as it is stored. */
export function manifestOf(job: Job): AppManifest {
  const meta = job.appMeta ?? {};
  const ui = normalizeUi(meta.ui, meta.runtime) ?? undefined;
  const runtime = normalizeRuntime(meta.runtime) ?? undefined;
  const { verification, permissions, inputs } = meta;
  return {
    format: FORMAT,
    formatVersion: formatVersionFor({ ui, runtime, verification }),
    app: { id: job.id, title: meta.title || job.title, ...(Array.isArray(inputs) && { inputs }) },
    ...(ui && { ui }),
    ...(runtime && { runtime }),
    ...(verification && { verification }),
    ...(permissions && { permissions }),
    ...(meta.container === true && { workflows: workflowsOf(job).map(({ alias }) => ({ alias })) }),
  };
}

/** Names the content of an app: another one stands for another content. */
export const contentRevision = (job: Job): Promise<string> =>
  slowDisk.hashContent(JSON.stringify(manifestOf(job)), workspaceDir(job.id));
