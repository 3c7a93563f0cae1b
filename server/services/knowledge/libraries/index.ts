export { deleteEntry, findRawFile, getEntry, listEntries } from './entries.ts';
export { getGraph, saveEdges, savePositions } from './graph.ts';
export { changeLibrary, createLibrary, deleteLibrary, getLibrary, listLibraries } from './manage.ts';
export { addFiles } from './upload.ts';
