/** Packages as they are written and read, with all that a hostile one may try. */
export { extractZip, unpack } from './extract.ts';
export { inspectArchive } from './inspect.ts';
export { type OpenArchive, openArchive, refuseTooLarge } from './open.ts';
export { type ArchiveMember, packArchive } from './pack.ts';
export { holdsPackage, PreparedFolders } from './preparedFolders.ts';
export { safePackagePath } from './rules.ts';
