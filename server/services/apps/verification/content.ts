import type { AppDependencies, AppManifest } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { parsePersona } from '../../../storage/personas/index.ts';
import { slowDisk } from '../disk/index.ts';
import { formatVersionFor, normalizeRuntime, normalizeUi } from '../manifest/index.ts';
import { definitionsOf } from '../packages/export/documents.ts';
import { ownFolders } from '../packages/export/files.ts';
import { buildManifest } from '../packages/export/manifest.ts';
import type { Rewrites } from '../packages/export/rewrites.ts';
import { agentRevision } from '../packages/import/sameContent.ts';
import { collectReferences } from '../packages/references.ts';
import { readOwnPersona } from '../packages/texts.ts';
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

/**
 * Names the content of an app, which is what its package carries: its page and programs, and the definitions that it works
 * with. What the app keeps while it is used is none of it, nor is what agents learn, or the model that they speak through.
 */
export const contentRevision = (job: Job): Promise<string> => nameContent(job, agentRevision);

/** The same as long as what agents had noted of their user was part of the content. */
export const revisionWithNotes = (job: Job): Promise<string> => nameContent(job, withoutExperience);

function nameContent(job: Job, describeAgent: (persona: string) => unknown): Promise<string> {
  const references = collectReferences(job);
  const runtime = normalizeRuntime(job.appMeta?.runtime);
  const content = {
    references,
    rewrites: AS_IT_IS,
    runtime,
    dependencies: NO_DEPENDENCIES,
    declaredTools: [],
  };
  const { exportedAt, exportedFrom, ...manifest } = buildManifest(content);
  const definitions = definitionsOf(references, AS_IT_IS, readOwnPersona).map(({ path, text }) => [
    path,
    path.startsWith('agents/') ? describeAgent(String(text)) : text,
  ]);
  return slowDisk.hashPackage(JSON.stringify([manifest, definitions]), ownFolders(manifest));
}

function withoutExperience(persona: string): unknown {
  const { experience, llmId, ...lasting } = parsePersona(persona) ?? { persona };
  return lasting;
}

const AS_IT_IS: Rewrites = { paths: [], secrets: [], inputs: [], resources: new Map() };
const NO_DEPENDENCIES: AppDependencies = {
  bundled: { mcpServers: [], skills: [], libraries: [], docs: [], resources: [] },
  external: [],
};

/** How earlier versions have named it. */
export const earlierRevision = (job: Job): Promise<string> =>
  slowDisk.hashWhole(JSON.stringify(manifestOf(job)), workspaceDir(job.id));
