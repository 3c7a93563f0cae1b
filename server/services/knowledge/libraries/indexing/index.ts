export { autoIndexAloud } from './aloud.ts';
export { autoIndexLibrary, indexFiles, rebuildLibraryIndex } from './libraries.ts';
export { endRuns } from './runs.ts';
