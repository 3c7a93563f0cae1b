export { exportApp } from './pack.ts';
export { exportAppToFile } from './toFile.ts';
