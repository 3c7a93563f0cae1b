/** Libraries as files that go from one workbench to another. */
export { packLibrary } from './export.ts';
export { finishImports, type ImportedLibrary, importLibraryFromFile } from './import.ts';
