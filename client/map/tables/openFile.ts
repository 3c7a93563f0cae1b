import { openDialog } from '../../shared/dialogs/index.ts';
import { saveTableFile } from './tableFile.ts';
import FileLightbox from './views/FileLightbox.vue';
import { mediaKind } from './views/media.ts';

/** Shows a picture or a video that a row names; any other file is saved. */
export const openFile = (path: string, name: string): Promise<unknown> =>
  mediaKind(path) === 'file'
    ? saveTableFile(path, name)
    : openDialog(FileLightbox, { title: name, path, name, isAlone: true });
