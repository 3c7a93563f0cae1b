/** Apps as files that go from one workbench to another. */
export { exportApp, exportAppToFile } from './export/index.ts';
export { confirmImport } from './import/confirm.ts';
export { prepareImport } from './import/prepare.ts';
export { undoCutImports } from './import/recovery.ts';
export { listRemoteApps, prepareRemoteApp } from './remote.ts';
export { scanApp } from './scan.ts';
