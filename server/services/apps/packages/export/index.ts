export { exportApp } from './pack.ts';
export { EXPORTS_DIR, exportAppToFile } from './toFile.ts';
