export { healLibraryVectors } from './heal.ts';
export { migrateLegacyVectors } from './migrateLegacyVectors.ts';
