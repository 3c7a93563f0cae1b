/*
 * Hands out temporary folders for imports and finds them again by the path that comes back,
 * refusing those it can't use.
 */
import { tmpdir } from 'node:os';
import { t } from '../../../../i18n/index.ts';
import { holdsPackage, PreparedFolders } from '../../../../shared/archives/index.ts';
import { Refusal } from '../../../../shared/refusal.ts';

const folders = new PreparedFolders(tmpdir(), 'vnxapp-import-');

export const newFolder = (): string => folders.next();

/** The folder that the page names, if it is one of these. */
export function preparedFolder(given: unknown): string {
  const folder = folders.find(given);
  if (!folder) throw new Refusal(400, t('appPackage.invalidDir'), { code: 'APP_IMPORT_INVALID_DIR' });
  // Looked into only after `folders` has recognised the path; a known folder without a package
  // counts as expired.
  if (!holdsPackage(folder)) {
    throw new Refusal(400, t('appPackage.importExpired'), { code: 'APP_IMPORT_EXPIRED' });
  }
  return folder;
}
