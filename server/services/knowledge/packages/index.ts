/** Libraries as files that go from one workbench to another. */
export { collectLibrary, type PackedLibrary, packLibrary, rowsText } from './export.ts';
export { finishImports, type ImportedLibrary, importLibraryFromFile } from './import.ts';
export { Stage } from './stage.ts';
export { inTurnOfAll, readPackedLibrary, takeWhatWasFound } from './withOthers.ts';
