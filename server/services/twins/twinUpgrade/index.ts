export { previewUpgrade } from './preview.ts';
export { listReleases, publishLocal, publishRelease } from './publish.ts';
export { sharedRelease } from './sharedRelease.ts';
