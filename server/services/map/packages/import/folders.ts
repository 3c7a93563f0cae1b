import { UPLOADS_DIR } from '../../../../config.ts';
import { holdsPackage, PreparedFolders } from '../../../../shared/archives/index.ts';
import { Refusal } from '../../../../shared/refusal.ts';

const folders = new PreparedFolders(UPLOADS_DIR, 'vnxmap-import-');

export const newFolder = (): string => folders.next();

/** The folder that the page names, if it is one of these. */
export function preparedFolder(given: unknown): string {
  const folder = folders.find(given);
  if (folder && holdsPackage(folder)) return folder;
  throw new Refusal(400, '导入准备已失效，请重新选择包', { code: 'MAP_IMPORT_EXPIRED' });
}
