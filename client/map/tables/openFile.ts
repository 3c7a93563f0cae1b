import { openDialog } from '../../shared/dialogs/index.ts';
import { saveTableFile, type TableFile } from './tableFile.ts';
import FileLightbox from './views/FileLightbox.vue';
import { mediaKind } from './views/media.ts';

/** Shows a picture or a video that a row names; any other file is saved. */
export const openFile = (file: TableFile): Promise<unknown> =>
  mediaKind(file.path) === 'file'
    ? saveTableFile(file)
    : openDialog(FileLightbox, { title: file.name, file, isAlone: true });
