/*
 * Turns a package file into an unpacked folder and a preview of it, from which the user decides
 * about the import. Control runs from prepareImport through readPackage, which checks the
 * manifest, to previewOf. That one combines three sources: the manifest, what really lies in the
 * package's folders, and what is already here under the same ids or names. On success the unpacked
 * folder stays and its path is returned as tmpDir; when a check or the preview fails, the folder
 * is removed.
 */
import { existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { SKILLS_DIR } from '../../../../config.ts';
import { t } from '../../../../i18n/index.ts';
import { getJob } from '../../../../models/job.ts';
import { extractZip, refuseTooLarge } from '../../../../shared/archives/index.ts';
import type { ImportPreview, PreparedImport } from '../../../../shared/records/appPackages.ts';
import type { AppPermissions } from '../../../../shared/records/appPermissions.ts';
import type { AppDependencies, AppManifest } from '../../../../shared/records/apps.ts';
import type { Job } from '../../../../shared/records/jobs.ts';
import { MASK } from '../../../../shared/rules/mask.ts';
import { readAgentMd } from '../../../../storage/personas/index.ts';
import { listMcpServers } from '../../../../storage/settings/index.ts';
import { listAgents } from '../../../agents/index.ts';
import { findDocument } from '../../../knowledge/index.ts';
import { shownInputs } from '../../authoring/credentials.ts';
import { isPublished } from '../../authoring/line.ts';
import { currentPlatform, externalBinding, externalGranted } from '../../declaration/index.ts';
import { slowDisk } from '../../disk/index.ts';
import { normalizeRuntime } from '../../manifest/index.ts';
import { effectiveGrants, placesOfFolders, refusedAgain } from '../../permissions/index.ts';
import { SUPPORTED_FORMAT_VERSION as supported } from '../../validator/index.ts';
import { lineOf } from '../personas.ts';
import { packedDocuments } from './documents.ts';
import { newFolder } from './folders.ts';
import { hasFormerData } from './formerData.ts';
import { isLibraryHere } from './libraries.ts';
import { missingItems } from './missing.ts';
import { type AppPackage, readPackage } from './package.ts';
import { agentRevision, agentRevisions } from './sameContent.ts';
import { packedServers } from './settings.ts';
import { workersOf } from './workers.ts';

/** What is read as a whole: a small package can unpack to more than the memory holds. */
const DEFINITION = /^(?:[^/]+|(?:agents|plandecks|workflows)\/.*)$/s;
/**
 * That is 67,108,864 bytes. The pattern above picks files at the top of the package, such as
 * manifest.json or crew.json, and whatever lies below agents, plandecks and workflows. A path like
 * skills/a/b.md doesn't match and isn't counted here.
 */
const MAX_DEFINITION_BYTES = 64 * 1024 ** 2;

/** Unpacks a package and says what is in it, for the user to decide. Nothing is taken in yet. */
export async function prepareImport(file: string): Promise<PreparedImport> {
  const folder = newFolder();
  const { entries } = await extractZip(file, folder);
  try {
    // This has to come before readPackage, which loads such files into memory whole; afterwards
    // the limit would come too late.
    refuseTooLarge(
      entries.filter(({ path }) => DEFINITION.test(path)),
      MAX_DEFINITION_BYTES,
    );
    const source = await readPackage(folder);
    // Awaiting the preview inside the try matters: if it were returned as a bare promise, its
    // failure would miss the catch and the folder would stay behind. The size is that of the
    // packed file, not of what it unpacks to.
    return { tmpDir: folder, preview: await previewOf(source, (await stat(file)).size) };
  } catch (error) {
    // The caller learns the folder's path only from a successful result, so a failed one has to
    // clear it away here. With force, a folder that is already gone is no error.
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

async function previewOf(source: AppPackage, packageBytes: number): Promise<ImportPreview> {
  const { manifest, findings } = source;
  // A manifest without a formatVersion counts as version 1. A version above the supported one
  // leads to a warning in the preview here, not to a refusal.
  const { formatVersion: found = 1, workflows, ...others } = manifest;
  const bundled = await contentOf(source);
  // Null when no job has the app's id. Any job with it sets idConflict, but its earlier choices
  // are shown only if it is published too.
  const here = getJob(manifest.app.id);
  return {
    app: manifest.app,
    packageBytes,
    formatWarning: found > supported ? t('appPackage.versionTooNew', { found, supported }) : null,
    permissions: manifest.permissions ?? null,
    places: placesOfFolders(manifest.permissions ?? {}),
    ui: manifest.ui ?? null,
    runtime: manifest.runtime ? await describeRuntime(source) : null,
    workflows: (workflows ?? []).map(({ alias, title }) => ({ alias, title: title || alias })),
    validationWarnings: findings.warnings,
    exportedFrom: others.exportedFrom ?? null,
    idConflict: here !== null,
    formerData: hasFormerData(manifest.app.id),
    installed: here && isPublished(here) ? choicesFor(here, manifest.permissions ?? {}) : null,
    bundled,
    nameConflicts: {
      skills: bundled.skills.map(({ name }) => name).filter(name => existsSync(join(SKILLS_DIR, name))),
      mcpServers: bundled.mcpServers
        .map(({ name }) => name)
        .filter(name => listMcpServers().some(server => server.name === name)),
      libraries: bundled.libraries.map(({ id }) => id).filter(isLibraryHere),
      docs: bundled.docs.map(({ id }) => id).filter(id => findDocument(id) !== null),
    },
    missing: missingItems(manifest),
    requiredTools: others.requiredTools ?? [],
    agentDeclaredTools: others.agentDeclaredTools ?? [],
    agents: source.texts('agents').map(([id, text]) => ({
      id,
      name: lineOf(text, 'name') || id,
      role: lineOf(text, 'role'),
      status: statusOf(id, text),
    })),
    workers: workersOf(source),
    localAgents: listAgents().map(({ id, name, role }) => ({ id, name: String(name ?? id), role })),
  };
}

/** The new version of an app begins with what was chosen for the old one. */
function choicesFor(app: Job, next: AppPermissions): ImportPreview['installed'] {
  const { permissions, runtimeBindings, agentsInstead = {} } = app.appMeta ?? {};
  // One list feeds two results: inputs whose default is the mask are reported by key alone, as
  // credentials, and the others whole, as inputs.
  const inputs = shownInputs(app);
  return {
    permissions: permissions ?? null,
    granted: effectiveGrants(app),
    refused: refusedAgain(app.appMeta ?? {}, next),
    awaitsStart: app.appMeta?.awaitsStart === true,
    runtimeBindings: (runtimeBindings ?? {}) as Record<string, string>,
    external: (normalizeRuntime(app.appMeta?.runtime)?.external ?? []).flatMap(resource => {
      // False without a grant, otherwise the binding. An empty value drops the resource, so the
      // list holds just those that are both granted and bound.
      const place = externalGranted(app, resource) && externalBinding(app, resource);
      return place ? [{ resource, place }] : [];
    }),
    inputs: inputs.filter(input => input.default !== MASK),
    credentials: inputs.filter(input => input.default === MASK).map(({ key }) => key),
    agentsInstead,
  };
}

/** What is in the package, whatever its manifest says: an MCP server is a program, and no user should miss one. */
async function contentOf(source: AppPackage): Promise<AppDependencies['bundled']> {
  // The manifest lends only names and entry counts to libraries; which ones exist is read from the
  // folder. Its docs merely decide whether the packed documents are looked up at all.
  const { libraries: listed = [], docs = [] } = source.manifest.dependencies?.bundled ?? {};
  const sizeOf = (...path: string[]) => slowDisk.sizeOf(source.path(...path));
  return {
    mcpServers: packedServers(source),
    skills: await Promise.all(
      source.list('skills').map(async name => ({ name, sizeBytes: await sizeOf('skills', name) })),
    ),
    libraries: await Promise.all(
      source.list('libraries').map(async id => {
        // A folder that the manifest doesn't list still shows up: lib1 becomes name lib1 with 0
        // entries. The optional chaining steps over null members of the list.
        const { name = id, entryCount = 0 } = listed.find(library => library?.id === id) ?? {};
        return { id, name, entryCount, sizeBytes: await sizeOf('libraries', id) };
      }),
    ),
    docs: docs.length > 0 ? packedDocuments(source) : [],
    resources: await Promise.all(
      source.list('resources').map(async path => ({ path, sizeBytes: await sizeOf('resources', path) })),
    ),
  };
}

/**
 * Called only when the manifest has a runtime. Taking path out of the package works because
 * AppPackage defines it as an arrow function, which keeps its this; a method such as list would
 * lose it.
 */
async function describeRuntime({ manifest, findings, path }: AppPackage) {
  const runtime = manifest.runtime as AppManifest['runtime'] & { kind?: string; platforms?: string[] };
  const processes = Array.isArray(runtime.processes) ? runtime.processes : [];
  // Platforms are the keys of a process's packages. Their union stands in when the runtime names
  // no platforms itself: one process with a and b and another with b and c give a, b, c.
  const platformsOf = ({ packages }: (typeof processes)[number]) => Object.keys(packages ?? {});
  return {
    kind: runtime.kind ?? 'multi',
    primary: runtime.primary ?? 'main',
    platforms: runtime.platforms ?? [...new Set(processes.flatMap(platformsOf))],
    processes: processes.map(process => ({
      id: process.id,
      kind: process.kind,
      profile: process.profile,
      required: process.required !== false,
      platforms: platformsOf(process),
    })),
    external: runtime.external ?? [],
    currentPlatform: currentPlatform(),
    availability: findings.availability,
    bytes: await slowDisk.sizeOf(path('runtime')),
    startsAfterConfirmation: true,
  };
}

/** What there is of an agent here. */
function statusOf(id: string, text: string): 'new' | 'same' | 'different' {
  const known = readAgentMd(id);
  if (known === null) return 'new';
  // The agent of here is compared in four variants: as it is, and with allowScriptExecution set to
  // null, allow_all and disabled. One that differs from the packed agent in that setting alone
  // therefore still counts as the same.
  return agentRevisions(known).includes(agentRevision(text)) ? 'same' : 'different';
}
