/** Businesses as files that go from one workbench to another. */
export { buildLocalShell, type ShellOptions } from './shell/index.ts';
