import { requestBlob } from '../../shared/api/files.ts';
import { api } from '../../shared/api/index.ts';
import { saveFile } from '../../shared/saveFile.ts';

/** Gives the user a file that a row names. */
export const saveTableFile = async (path: string, name: string): Promise<void> =>
  saveFile(name, await requestBlob(api.mapFileUrl(path)));
