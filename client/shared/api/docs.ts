import type { Doc, DocEntry, DocTree } from '../../../server/shared/records/docs.ts';
import { uploadFile } from './files.ts';
import { type RequestOptions, request, url } from './request.ts';

export interface DocChange {
  content?: string;
  folder?: string;
  /** The version of the content that the new one is based on; the backend refuses when it has another. */
  replaces?: string;
  /** The window of the page that this text comes from, and its number there. */
  window?: string;
  save?: number;
}

/** The documents that the user shares with the agents, and their folders. */
export const docsApi = {
  getDocsTree: () => request<DocTree>('GET', '/api/docs/tree'),
  /** Those of the named documents that there are, with their texts. */
  getDocs: (ids: string[]) => request<{ docs: Doc[] }>('GET', url`/api/docs?ids=${ids.join()}`),
  /** Tells a `window` of the page also what it has stored last. */
  getDoc: (id: string, window?: string) =>
    request<Doc>('GET', url`/api/docs/${id}` + (window ? url`?window=${window}` : '')),
  createDoc: (doc: { title: string; content: string; folder?: string }) =>
    request<DocEntry>('POST', '/api/docs', doc),
  updateDoc: (id: string, change: DocChange, options?: RequestOptions) =>
    request<{ folder: string }>('PATCH', url`/api/docs/${id}`, change, options),
  deleteDoc: (id: string) => request('DELETE', url`/api/docs/${id}`),

  createDocFolder: (path: string) => request<{ path: string }>('POST', '/api/docs/folders', { path }),
  renameDocFolder: (from: string, to: string) =>
    request<{ path: string }>('PATCH', '/api/docs/folders', { from, to }),
  deleteDocFolder: (path: string) => request('DELETE', '/api/docs/folders', { path }),

  uploadDocAsset: (id: string, file: File) =>
    uploadFile<{ filename?: string }>(url`/api/docs/${id}/assets`, file),
};
