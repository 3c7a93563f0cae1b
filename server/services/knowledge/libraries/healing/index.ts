export { healLibraryVectors } from './heal.ts';
export { embedTexts } from './healEntry.ts';
export { migrateLegacyVectors } from './migrateLegacyVectors.ts';
