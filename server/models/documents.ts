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

export function forgetDocument(docId: string): void {
  queryRun('DELETE FROM document_authors WHERE doc_id = ?', [docId]);
}
