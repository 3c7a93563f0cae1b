import { type ImportedLibrary, importLibraryFromFile } from '../../knowledge/index.ts';
import { fetchTemplate } from './download.ts';

/** Fetches a library that the company offers, and takes it in. */
export const importLibraryTemplate = (
  id: string,
  options: { conflict?: string | null } = {},
): Promise<ImportedLibrary> => fetchTemplate(id, file => importLibraryFromFile(file, options));
