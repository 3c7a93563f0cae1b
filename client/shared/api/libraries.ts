/*
 * Reaches the libraries of the backend: their records, entries, search, uploads, indexing and
 * graph. Plain calls go through `request`, while files travel through the helpers of `files.ts`,
 * which build forms and read file names. Uploading and indexing are separate calls: uploaded files
 * wait until a run of `autoIndexLibrary` comes to them, and `getWaitingFiles` tells which are
 * left.
 */
import type {
  IndexRun,
  Library,
  LibraryEdge,
  LibraryEntryDetail,
  LibraryEntryPage,
  LibraryGraph,
  LibrarySearch,
  LibraryUpload,
} from '../../../server/shared/records/libraries.ts';
import { downloadPackage, uploadFile, uploadFiles } from './files.ts';
import { request, url } from './request.ts';

/** A run may read thousands of files, and is answered at its end. */
const PATIENT = { timeoutMs: 24 * 60 * 60 * 1000 };

/**
 * Where a node stands in the graph; `saveLibraryGraphNodes` sends a list of these, while edges are
 * saved by a call of their own.
 */
export interface NodePlace {
  id: string;
  x: number;
  y: number;
}

/** The collections of files in which people and agents search. */
export const librariesApi = {
  listLibraries: () => request<{ libraries: Library[] }>('GET', '/api/libraries'),
  getLibrary: (id: string) => request<Library>('GET', url`/api/libraries/${id}`),
  createLibrary: (library: { name: string; description: string }) =>
    request<{ id: string }>('POST', '/api/libraries', library),
  updateLibrary: (id: string, change: { name?: string; description?: string; schema?: unknown }) =>
    request('PATCH', url`/api/libraries/${id}`, change),
  deleteLibrary: (id: string) => request('DELETE', url`/api/libraries/${id}`),

  getLibraryEntries: (id: string, { limit = 0, offset = 0 } = {}) => {
    // Zero means "not given", so it stays out of the address: a limit of 50 with offset 0 gives
    // `?limit=50`, and without arguments there is no query at all.
    const page = Object.entries({ limit, offset }).filter(([, value]) => value > 0);
    const query = page.map(([name, value]) => `${name}=${value}`).join('&');
    return request<LibraryEntryPage>('GET', url`/api/libraries/${id}/entries` + (query && `?${query}`));
  },
  getLibraryEntry: (id: string, entryId: string) =>
    request<LibraryEntryDetail>('GET', url`/api/libraries/${id}/entries/${entryId}`),
  deleteLibraryEntry: (id: string, entryId: string) =>
    request('DELETE', url`/api/libraries/${id}/entries/${entryId}`),
  searchLibrary: (id: string, query: string, queryType = 'hybrid', limit = 20) =>
    request<LibrarySearch>('POST', url`/api/libraries/${id}/search`, { query, queryType, limit }),

  /** Uploaded files that no indexing run has come to yet. */
  getWaitingFiles: (id: string) => request<{ files: string[] }>('GET', url`/api/libraries/${id}/waiting`),
  // The names go in the body, although this is a DELETE, so one call can take back several files.
  removeWaitingFiles: (id: string, files: string[]) =>
    request('DELETE', url`/api/libraries/${id}/waiting`, { files }),
  uploadLibraryFiles: (id: string, files: File[], onPercent: (percent: number) => void) =>
    uploadFiles<LibraryUpload>(url`/api/libraries/${id}/upload`, files, onPercent),
  // The `undefined` holds the place of the body, so that the day-long `PATIENT` lands in the
  // options.
  autoIndexLibrary: (id: string) =>
    request<IndexRun>('POST', url`/api/libraries/${id}/auto-index`, undefined, PATIENT),

  getLibraryGraph: (id: string) => request<LibraryGraph>('GET', url`/api/libraries/${id}/graph`),
  saveLibraryGraphNodes: (id: string, nodes: NodePlace[]) =>
    request('POST', url`/api/libraries/${id}/graph/nodes`, { nodes }),
  saveLibraryGraphEdges: (id: string, edges: LibraryEdge[]) =>
    request('POST', url`/api/libraries/${id}/graph/edges`, { edges }),

  // The name built here is a fallback, used when the answer's headers give none. As no options are
  // passed, the package is fetched with a plain GET.
  exportLibraryVnxlib: ({ id, name }: Pick<Library, 'id' | 'name'>) =>
    downloadPackage(url`/api/libraries/${id}/export-vnxlib`, `${name}.vnxlib`),
  // Without `conflict` the third argument is undefined and `uploadFile` falls back to no extra
  // fields; with it, the form carries `conflict=overwrite` ahead of the file.
  importLibraryVnxlib: (file: File, conflict?: 'overwrite') =>
    uploadFile<{ name?: string }>('/api/libraries/import-vnxlib', file, conflict && { conflict }),
};
