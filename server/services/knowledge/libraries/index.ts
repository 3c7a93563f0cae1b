export { agentLibraries } from './agentLibraries.ts';
export { deleteEntry, findRawFile, getEntry, listEntries } from './entries.ts';
export { ownFile } from './folder.ts';
export { getGraph, saveEdges, savePositions } from './graph.ts';
export { autoIndexAloud } from './indexing/index.ts';
export { changeLibrary, createLibrary, deleteLibrary, getLibrary, listLibraries } from './manage.ts';
export { searchAllLibraries, searchLibrary, searchLibraryForKnowledge } from './search.ts';
export { searchAllForPage, searchLibraryForPage } from './searchForPage.ts';
export { addFiles } from './upload.ts';
