export { agentDocuments } from './agentDocuments.ts';
export { findDocument, getDocumentTitle, loadContent, packableDocuments } from './files.ts';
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
  placeForDoc,
  updateDoc,
} from './manage.ts';
export { migrateFlatDocs } from './migrateFlatDocs.ts';
export { type KbHit, readPassages, searchKb, searchKbScoped } from './search.ts';
export { backfillKbIndex, forgetDeletedDocs, indexLater } from './searchIndex.ts';
export { addWholeDocument, readWholeDocument } from './wholeDocuments.ts';
