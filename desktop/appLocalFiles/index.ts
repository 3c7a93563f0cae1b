import { dialog, ipcMain } from 'electron';
import { clipboardImages } from './clipboardImages.ts';
import { createService, type Surroundings } from './service.ts';

type Application = Omit<Surroundings, 'dialog' | 'clipboard' | 'download'>;

/** Answers what the page of the workbench asks for the pages of apps that it shows. */
export function setupAppLocalFilesIpc(application: Application): void {
  const service = createService({ ...application, dialog, clipboard: clipboardImages });
  ipcMain.handle('app-local-files:invoke', (event, request) => service.invoke(event, request));
  ipcMain.handle('app-local-files:cancel', (event, request) => service.cancel(event, request));
}
