import { listAppDefinitions, storeAppDefinitions } from '../../../../models/appDefinitions.ts';
import { runTransaction } from '../../../../models/db.ts';
import { renameFormerApp } from '../../../../models/formerApps.ts';
import { getJob } from '../../../../models/job.ts';
import { replaceLibrary } from '../../../../models/libraries.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { Job } from '../../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../../storage/appWorkspace.ts';
import { inTurnOfAll } from '../../../knowledge/index.ts';
import { restoreCredentials } from '../../authoring/credentials.ts';
import { endEarlierChanges } from '../../files/change.ts';
import { refusedOf } from '../../permissions/index.ts';
import { collectReferences } from '../references.ts';
import { metaOfPackage, titleOfCopy, withAgents } from './appMeta.ts';
import { InstalledIds, installAgents, installCards } from './definitions.ts';
import { type InstalledDocument, installDocuments } from './documents.ts';
import { installAppFiles, installSkills } from './files.ts';
import { formerName, hasFormerData, setAside } from './formerData.ts';
import { type InstalledLibrary, installLibraries, wantedLibraries } from './libraries.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';
import { isNamedLike } from './sameContent.ts';
import { type InstalledSettings, installSettings } from './settings.ts';
import { storeApp } from './store.ts';

/** What the user has chosen for an app that comes. */
export interface ImportChoices {
  /** For an app that is here: "overwrite" or "copy". */
  conflict?: unknown;
  /** True: it is the app that was deleted here, and goes on with the data that this has left. */
  keepsData?: unknown;
  itemConflicts?: unknown;
  agentChoices?: unknown;
  inputDefaults?: unknown;
  runtimeBindings?: unknown;
  grantedPermissions?: unknown;
  /** False: nobody wants to know yet whether it works. */
  verify?: unknown;
  uiEvidence?: unknown;
  skipUi?: unknown;
}

export interface Installed extends InstalledSettings {
  ids: InstalledIds;
  libraries: InstalledLibrary[];
  documents: InstalledDocument[];
}

export interface Target {
  id: string;
  isOverwrite: boolean;
  /** It is the app that has left its data here. Whoever else gets its id must not find them. */
  goesOn: boolean;
}

/**
 * Puts all that comes with an app in place, and stores the app in the end. Files are kept by the recovery; a failure leaves
 * them to it.
 */
export function commitImport(
  source: AppPackage,
  target: Target,
  choices: ImportChoices,
  recovery: ImportRecovery,
): Promise<Installed> {
  const chosen = isRecord(choices.itemConflicts) ? choices.itemConflicts : {};
  const choiceFor = (item: string) => (Object.hasOwn(chosen, item) ? chosen[item] : 'skip');
  const wantsOverwrite = (item: string) => choiceFor(item) === 'overwrite';
  const libraryIds = wantedLibraries(source, wantsOverwrite);
  return inTurnOfAll(libraryIds, async () => {
    const here = getJob(source.manifest.app.id);
    const before = target.isOverwrite ? here : null;
    const { agentIds = [], plandeckIds = [] } = before ? collectReferences(before) : {};
    const earlier = target.goesOn ? listAppDefinitions(target.id) : [];
    const ids = new InstalledIds(earlier, [...agentIds, ...plandeckIds]);
    await installAgents(
      source,
      choices.agentChoices,
      recovery,
      ids,
      formerAgents(source.manifest.app.id, here),
    );
    await installCards(source, recovery, ids);
    await installSkills(source, wantsOverwrite, recovery);
    const libraries = await installLibraries(source, libraryIds, recovery);
    const documents = await installDocuments(source, choiceFor, recovery);
    const folder = workspaceDir(target.id);
    await endEarlierChanges(folder);
    const former = !target.goesOn && hasFormerData(target.id) ? formerName(target.id) : null;
    if (former) await setAside(target.id, former, recovery);
    await installAppFiles(source, folder, recovery, ids);

    const knowledge = {
      containerLibraries: source.list('libraries'),
      containerKbDocs: documents.map(({ id }) => id),
    };
    const isRecurring = source.job.type === 'recurring';
    const meta = withAgents(metaOfPackage(source.manifest, choices, knowledge, isRecurring), ids);
    const appMeta = restoreCredentials(meta, here?.appMeta ?? null);
    if (target.id !== source.manifest.app.id) appMeta.title = titleOfCopy(appMeta.title ?? '');
    // The next version may leave out what the one after it asks for again.
    appMeta.refused = refusedOf(before?.appMeta ?? {});
    // A workflow that was published stays one, which its user finds beside the others.
    const wasWorkflow = before !== null && !before.appMeta?.container;
    appMeta.container &&= !(wasWorkflow && Array.isArray(source.steps) && source.steps.length > 0);
    if (!appMeta.runtime && before?.appMeta?.awaitsStart) appMeta.awaitsStart = true;
    const settings = installSettings(source, wantsOverwrite, recovery, ids);
    const crewId = settings.crewId ?? (typeof source.job.crewId === 'string' ? source.job.crewId : null);
    runTransaction(() => {
      for (const { library, entries } of libraries) replaceLibrary(library, entries);
      if (former) renameFormerApp(target.id, former);
      storeApp(source, { ...target, appMeta, crewId }, ids);
      storeAppDefinitions(target.id, ids.came);
      recovery.store();
    });
    return { ids, libraries, documents, ...settings };
  });
}

/** Who works for an app, or has worked for it until it was deleted, by what its packages call them. */
function formerAgents(appId: string, app: Job | null): (packedId: string) => string[] {
  const agentIds = app ? collectReferences(app).agentIds : [];
  const brought = listAppDefinitions(appId).filter(({ kind }) => kind === 'agent');
  return packedId => {
    const now = agentIds.filter(id => isNamedLike(id, packedId));
    return now.length > 0 ? now : brought.filter(one => one.packedId === packedId).map(({ id }) => id);
  };
}
