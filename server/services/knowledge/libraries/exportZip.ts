import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { Readable } from 'node:stream';
import { t } from '../../../i18n/index.ts';
import { type ArchiveMember, packArchive } from '../../../shared/archives/index.ts';
import { isNoSuchFile } from '../../../shared/isNoSuchFile.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canNameFile, cleanFileName } from '../../../shared/rules/files/fileName.ts';
import { libraryDir } from './folder.ts';
import { existingLibrary } from './manage.ts';

/** All that is in a library's folder, as an archive that is built while it is read. */
export async function zipLibrary(id: string): Promise<{ archive: Readable; name: string }> {
  const { name } = existingLibrary(id);
  const members = await membersOf(id, canNameFile(name) ? name : cleanFileName(name || id));
  if (!members) throw new Refusal(404, t('api.library.dirNotFound'));
  return { archive: packArchive(members), name: `${name || id}.zip` };
}

/** The files and folders of a library, below `top`; null when it has no folder. Links stay at home. */
export async function membersOf(id: string, top: string): Promise<ArchiveMember[] | null> {
  const folder = libraryDir(id);
  const items = await readdir(folder, { recursive: true, withFileTypes: true }).catch(error => {
    if (isNoSuchFile(error)) return null;
    throw error;
  });
  if (!items) return null;
  return items.flatMap(item => {
    const file = join(item.parentPath, item.name);
    const path = [top, ...relative(folder, file).split(sep)].join('/');
    if (item.isDirectory()) return [{ path: `${path}/` }];
    return item.isFile() ? [{ path, file }] : [];
  });
}
