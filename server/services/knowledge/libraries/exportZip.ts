import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canNameFile, cleanFileName } from '../../../shared/rules/fileName.ts';
import { libraryDir } from './folder.ts';
import { existingLibrary } from './manage.ts';

const COMPRESSION = { compressionLevel: 6 };

/** All that is in a library's folder, as an archive that is built while it is read. */
export async function zipLibrary(id: string) {
  const { name } = existingLibrary(id);
  const folder = libraryDir(id);
  const items = await readdir(folder, { recursive: true, withFileTypes: true }).catch(error => {
    throw error.code === 'ENOENT' ? new Refusal(404, t('api.library.dirNotFound')) : error;
  });
  const top = canNameFile(name) ? name : cleanFileName(name || id);
  const { ZipFile } = await import('yazl');
  const archive = new ZipFile();
  for (const item of items) {
    const path = join(item.parentPath, item.name);
    const inArchive = [top, ...relative(folder, path).split(sep)].join('/');
    if (item.isDirectory()) archive.addEmptyDirectory(inArchive);
    else if (item.isFile()) archive.addFile(path, inArchive, COMPRESSION);
  }
  archive.end();
  return { archive, name: `${name || id}.zip` };
}
