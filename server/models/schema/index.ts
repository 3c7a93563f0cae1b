import type { Database } from 'better-sqlite3';
import { storeBareAgentIds } from './agentIds.ts';
import { createAppTables } from './apps.ts';
import { createConversationTables } from './conversations.ts';
import { createDocumentTables } from './documents.ts';
import { createHookTables } from './hooks.ts';
import { createJobTables } from './jobs.ts';
import { createLibraryTables } from './libraries.ts';
import { createMapTables } from './map.ts';
import { createMessageTable } from './messages.ts';
import { createBusinessTables } from './tables.ts';
import { createTwinTables } from './twins.ts';
import { createUploadTable } from './uploads.ts';
import { createUsageTables } from './usage.ts';

/**
 * Brings the main database up to date, area by area. There is no version number: every start runs every step, so
 * each one must be harmless to repeat. A table's creation lists all its columns; `addColumns` behind it gives the
 * later ones to databases of older releases.
 */
export function applySchema(db: Database): void {
  createJobTables(db);
  createMessageTable(db);
  createConversationTables(db);
  createLibraryTables(db);
  createDocumentTables(db);
  storeBareAgentIds(db);
  createHookTables(db);
  createAppTables(db);
  createMapTables(db);
  createBusinessTables(db);
  createTwinTables(db);
  createUploadTable(db);
  createUsageTables(db);
}
