export { agentDocuments } from './agentDocuments.ts';
export { findDocument, getDocumentTitle } from './files.ts';
export { CONTENT_FILE } from './folderPath.ts';
export {
  addAsset,
  createDoc,
  createFolder,
  deleteDoc,
  deleteFolder,
  findAsset,
  getDoc,
  getDocs,
  getDocTree,
  listDocs,
  moveFolder,
  updateDoc,
} from './manage.ts';
export { migrateFlatDocs } from './migrateFlatDocs.ts';
export { type KbHit, readPassages, searchKb, searchKbScoped } from './search.ts';
export { backfillKbIndex, forgetDeletedDocs } from './searchIndex.ts';
export { addWholeDocument, readWholeDocument } from './wholeDocuments.ts';
