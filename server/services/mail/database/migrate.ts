import type { Database } from 'better-sqlite3';
import { LATER_INDEXES, TABLES, VIEWS } from './tables.ts';

export const SCHEMA_VERSION = 4;

/** Brings a file of an older version, or a new one, up to date; a step that fails leaves it as it was. */
export function migrate(db: Database): void {
  db.transaction(() => {
    const version = db.pragma('user_version', { simple: true }) as number;
    if (version < SCHEMA_VERSION) bringUpToDate(db, version);
    // Older programs of the same version don't know it, and can go on without.
    addColumn(db, 'mail_message_folders', 'moved_to', 'TEXT REFERENCES mail_folders(id) ON DELETE SET NULL');
    addColumn(db, 'mail_drafts', 'forwarded_html', "TEXT NOT NULL DEFAULT ''");
    addColumn(db, 'mail_messages', 'is_auto_reply', 'INTEGER NOT NULL DEFAULT 0');
    addColumn(db, 'mail_outbox', 'triggers_json', "TEXT NOT NULL DEFAULT '[]'");
    addColumn(db, 'mail_outbox', 'is_cut_off', 'INTEGER NOT NULL DEFAULT 0');
    addColumn(db, 'mail_outbox', 'draft_version', 'TEXT');
    markChangedDrafts(db);
    // An older program has misread some of what is there.
    const isOld = addColumn(db, 'mail_accounts', 'needs_rereading', 'INTEGER NOT NULL DEFAULT 0');
    if (isOld) db.exec('UPDATE mail_accounts SET needs_rereading = 1');
    db.exec(VIEWS);
  }).immediate();
}

function bringUpToDate(db: Database, version: number): void {
  db.exec(TABLES);
  if (version < 2) {
    describeLogins(db);
    rememberDrafts(db);
  }
  if (version < 3) addColumn(db, 'mail_messages', 'remote_content_allowed', 'INTEGER NOT NULL DEFAULT 0');
  if (version < 4) keepNewestCopies(db);
  db.exec(LATER_INDEXES);
  db.pragma(`user_version = ${SCHEMA_VERSION}`);
}

function describeLogins(db: Database): void {
  addColumn(db, 'mail_accounts', 'imap_security', "TEXT NOT NULL DEFAULT 'tls'");
  addColumn(db, 'mail_accounts', 'auth_method', "TEXT NOT NULL DEFAULT 'password'");
  addColumn(db, 'mail_accounts', 'oauth_client_id', 'TEXT');
  addColumn(db, 'mail_accounts', 'oauth_tenant', "TEXT NOT NULL DEFAULT 'common'");
  addColumn(db, 'mail_accounts', 'oauth_authorized', 'INTEGER NOT NULL DEFAULT 0');
  db.exec(`
    UPDATE mail_accounts SET imap_security =
      CASE WHEN imap_tls = 0 THEN 'none' WHEN imap_port = 993 THEN 'tls' ELSE 'starttls' END
  `);
}

/** What was sent stays findable by its draft after the draft is gone. */
function rememberDrafts(db: Database): void {
  addColumn(db, 'mail_outbox', 'draft_key', 'TEXT');
  db.exec('UPDATE mail_outbox SET draft_key = draft_id WHERE draft_key IS NULL AND draft_id IS NOT NULL');
}

/**
 * Older programs, to which people also go back for a while, let drafts be changed while their mail is on its way. Such a one
 * isn't what was sent.
 */
function markChangedDrafts(db: Database): void {
  db.exec(`
    UPDATE mail_outbox SET draft_version = '' WHERE draft_version IS NULL AND EXISTS (
      SELECT 1 FROM mail_drafts d WHERE d.id = mail_outbox.draft_id AND d.updated_at > coalesce(
        (SELECT max(created_at) FROM mail_send_attempts WHERE outbox_id = mail_outbox.id), mail_outbox.created_at))
  `);
}

/** A folder once held a message under several UIDs; the row that was written last counts. */
function keepNewestCopies(db: Database): void {
  db.exec(`
    DELETE FROM mail_message_folders
    WHERE rowid NOT IN (SELECT max(rowid) FROM mail_message_folders GROUP BY message_id, folder_id)
  `);
}

/** Answers whether the column was missing. */
function addColumn(db: Database, table: string, name: string, definition: string): boolean {
  const columns = db.pragma(`table_info(${table})`) as { name: string }[];
  if (columns.some(column => column.name === name)) return false;
  db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`);
  return true;
}
