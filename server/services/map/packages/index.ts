/** Businesses as files that go from one workbench to another. */
export { packBusiness, packRelease } from './export.ts';
export { confirmImport, type ImportChoices } from './import/confirm.ts';
export { prepareImport } from './import/prepare.ts';
export { MAX_PACKAGE_BYTES } from './limits.ts';
export { buildLocalShell, type ShellOptions } from './shell/index.ts';
