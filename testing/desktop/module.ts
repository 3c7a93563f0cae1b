// What `import … from 'electron'` gives an application here.
export { app } from './app.ts';
export { net, session } from './network.ts';
export { ipcMain, webContents } from './pages.ts';
export {
  autoUpdater,
  ClipboardItem,
  clipboard,
  dialog,
  Menu,
  nativeImage,
  nativeTheme,
  shell,
  Tray,
} from './system.ts';
export { utilityProcess } from './utilityProcess.ts';
export { BrowserWindow } from './windows.ts';
