/*
 * Gathers what the editor needs from the stored app, its programs, its last verification and its
 * folder into one answer.
 */
import { generationOf } from '../../models/formerApps.ts';
import type { AppContainer } from '../../shared/records/appAuthoring.ts';
import { workspaceDir } from '../../storage/appWorkspace.ts';
import { changeApp, publishedApp } from './authoring/line.ts';
import { readBack } from './authoring/view.ts';
import { currentPlatform } from './declaration/index.ts';
import { disk } from './disk/index.ts';
import { status } from './programs/index.ts';
import { latest } from './verification/index.ts';

/** All that the editor of an app shows; it never sees half of a save. */
export async function readContainer(appId: string): Promise<AppContainer> {
  // Only this read goes through `changeApp`, so the view and its revision belong together; what is
  // read below may be newer.
  const { view, revision } = await changeApp(appId, () => readBack(publishedApp(appId)));
  // Renamed because the answer uses `verification` for the latest result, not for what the app
  // declares.
  const { verification: verificationDeclaration, ...others } = view;
  const folder = workspaceDir(appId);
  return {
    ...others,
    generation: generationOf(appId),
    authoringRevision: revision,
    currentPlatform: currentPlatform(),
    runtimeStatus: status(publishedApp(appId)),
    verification: await latest(appId),
    verificationDeclaration,
    workspaceDir: folder,
    vendorFiles: await disk.listVendorFiles(folder),
  };
}
