import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import { decodeText } from '../../../../shared/encoding.ts';
import { replaceFile } from '../../../../storage/jsonFile.ts';
import { CONTENT_FILE, findDocument, placeForDoc } from '../../../knowledge/index.ts';
import { slowDisk } from '../../disk/index.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';

export interface InstalledDocument {
  id: string;
  folder: string;
  /** False: it is the one that was here. */
  isInstalled: boolean;
  isNew: boolean;
}

/** Takes in the documents of a package, each into its folder; of those that are here, the user has chosen. */
export async function installDocuments(
  source: AppPackage,
  choiceFor: (item: string) => unknown,
  recovery: ImportRecovery,
): Promise<InstalledDocument[]> {
  const installed: InstalledDocument[] = [];
  for (const { id, folder: given } of packedDocuments(source)) {
    const local = findDocument(id);
    const choice = choiceFor(`doc:${id}`);
    if (local && choice !== 'overwrite' && choice !== 'copy') {
      installed.push({ id, folder: local.folder, isInstalled: false, isNew: false });
      continue;
    }
    const isCopy = local !== null && choice === 'copy';
    const place = placeForDoc(id, given, isCopy);
    // It may have been moved since it came.
    if (local && !isCopy && local.dir !== place.dir) await recovery.replace(local.dir, () => {});
    await recovery.replace(place.dir, async staging => {
      await slowDisk.copy(source.path('docs', id), staging);
      if (isCopy) nameAsCopy(join(staging, CONTENT_FILE));
    });
    installed.push({ id: place.id, folder: place.folder, isInstalled: true, isNew: !local || isCopy });
  }
  return installed;
}

/** Those that its manifest lists and that are there. */
export const packedDocuments = ({ manifest, has }: AppPackage) =>
  (manifest.dependencies?.bundled?.docs ?? []).filter(({ id }) => has('docs', id, CONTENT_FILE));

function nameAsCopy(file: string): void {
  const content = decodeText(readFileSync(file));
  const named = content.replace(
    /^#[^\S\n]+(.*)$/m,
    (_line, title) => `# ${title.trim()}${t('appPackage.copySuffix')}`,
  );
  if (named !== content) replaceFile(file, named);
}
