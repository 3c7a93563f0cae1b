/** The programs that an app declares: whether they are declared well, and where they can run. */
export { type AppSettings, externalBinding, externalGranted, externalProblem } from './bindings.ts';
export { dependenciesOf } from './files/dependencies.ts';
export { type FileCheckOptions, validateFiles } from './files/index.ts';
export { checkRuntimeFolder } from './files/runtimeFolder.ts';
export { isOwnVariable } from './packages.ts';
export { inside, safeRelative, safeRuntimePath } from './paths.ts';
export { currentPlatform } from './platform.ts';
export { validateRuntime } from './runtime.ts';
