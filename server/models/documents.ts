import { textVersion } from '../shared/rules/text/textVersion.ts';
import { queryGet, queryRun } from './db.ts';

/** Whether every word of a document's text is of this agent. Whoever else has changed it has made another text of it. */
export const isOnlyAuthor = (docId: string, agentId: string, text: string): boolean =>
  queryGet('SELECT 1 FROM document_authors WHERE doc_id = ? AND agent_id = ? AND version = ?', [
    docId,
    agentId,
    textVersion(text),
  ]) !== null;

export function setOnlyAuthor(docId: string, agentId: string, text: string): void {
  queryRun('INSERT OR REPLACE INTO document_authors (doc_id, agent_id, version) VALUES (?, ?, ?)', [
    docId,
    agentId,
    textVersion(text),
  ]);
}

/** The number of the last text that a window of the page has stored in a document. */
export const lastSaveOf = (docId: string, window: string): number | undefined =>
  queryGet<{ save: number }>('SELECT save FROM document_saves WHERE doc_id = ? AND window = ?', [
    docId,
    window,
  ])?.save;

export function setLastSave(docId: string, window: string, save: number): void {
  queryRun('INSERT OR REPLACE INTO document_saves (doc_id, window, save) VALUES (?, ?, ?)', [
    docId,
    window,
    save,
  ]);
}

export function forgetDocument(docId: string): void {
  for (const table of ['document_authors', 'document_saves'])
    queryRun(`DELETE FROM ${table} WHERE doc_id = ?`, [docId]);
}
