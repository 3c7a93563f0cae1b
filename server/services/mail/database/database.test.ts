import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MailDatabase } from './index.ts';
import { TABLES } from './tables.ts';

let dataDir: string;
let file: string;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'mail-database-'));
  file = join(dataDir, 'mail', 'mail.db');
});
afterEach(() => rmSync(dataDir, { recursive: true }));

const NOW = '2026-03-01T10:00:00.000Z';

function addAccount(db: Pick<Database.Database, 'exec'>, id: string, columns = {}): void {
  const row = {
    id,
    email: `${id}@example.com`,
    username: id,
    imap_host: 'h',
    imap_port: 993,
    smtp_host: 'h',
    smtp_port: 465,
    created_at: NOW,
    updated_at: NOW,
    ...columns,
  };
  const values = Object.values(row).map(value => (typeof value === 'string' ? `'${value}'` : value));
  db.exec(`INSERT INTO mail_accounts (${Object.keys(row)}) VALUES (${values})`);
}

/** A file as an older version has left it. */
function oldFile(version: number, prepare: (db: Database.Database) => void): void {
  mkdirSync(join(dataDir, 'mail'));
  const db = new Database(file);
  db.exec(TABLES);
  prepare(db);
  db.pragma(`user_version = ${version}`);
  db.close();
}

test('brings a file of the first version up to date', () => {
  oldFile(1, db => {
    for (const column of ['imap_security', 'auth_method', 'oauth_client_id', 'oauth_tenant'])
      db.exec(`ALTER TABLE mail_accounts DROP COLUMN ${column}`);
    db.exec('ALTER TABLE mail_messages DROP COLUMN remote_content_allowed');
    db.exec('ALTER TABLE mail_outbox DROP COLUMN draft_key');
    addAccount(db, 'tls');
    addAccount(db, 'upgraded', { imap_port: 143 });
    addAccount(db, 'plain', { imap_tls: 0 });
    db.exec(`INSERT INTO mail_drafts (id, account_id, created_at, updated_at) VALUES ('d', 'tls', 't', 't')`);
    db.exec(`INSERT INTO mail_outbox (id, draft_id, account_id, rfc_message_id, raw_mime, envelope_json, created_at,
      updated_at) VALUES ('o', 'd', 'tls', '<m>', x'00', '{}', 't', 't')`);
  });
  const store = new MailDatabase(dataDir);
  const security = store.all<{ id: string; imap_security: string }>(
    'SELECT id, imap_security FROM mail_accounts ORDER BY id',
  );
  expect(security.map(row => [row.id, row.imap_security])).toEqual([
    ['plain', 'none'],
    ['tls', 'tls'],
    ['upgraded', 'starttls'],
  ]);
  store.run("DELETE FROM mail_drafts WHERE id = 'd'");
  expect(store.get('SELECT draft_id, draft_key FROM mail_outbox')).toEqual({
    draft_id: null,
    draft_key: 'd',
  });
  expect(store.get('SELECT count(remote_content_allowed) AS n FROM mail_messages')).toEqual({ n: 0 });
  store.close();
});

test('knows a draft that was changed after its mail had been handed over', () => {
  oldFile(4, db => {
    addAccount(db, 'a');
    for (const [id, changed] of Object.entries({ same: '1', changed: '3' })) {
      db.exec(`INSERT INTO mail_drafts (id, account_id, created_at, updated_at) VALUES ('${id}', 'a', '1', '${changed}');
        INSERT INTO mail_outbox (id, draft_id, account_id, rfc_message_id, raw_mime, envelope_json, created_at,
          updated_at) VALUES ('${id}', '${id}', 'a', '${id}', x'00', '{}', '2', '2')`);
    }
  });
  const store = new MailDatabase(dataDir);
  expect(store.all('SELECT id, draft_version FROM mail_outbox ORDER BY id')).toEqual([
    { id: 'changed', draft_version: '' },
    { id: 'same', draft_version: null },
  ]);
  store.close();
});

test('keeps the newest of several rows for one message in one folder', () => {
  oldFile(3, db => {
    db.exec('DROP TABLE mail_message_folders');
    db.exec(`CREATE TABLE mail_message_folders (message_id TEXT NOT NULL, folder_id TEXT NOT NULL,
      uid INTEGER NOT NULL, flags_json TEXT NOT NULL DEFAULT '[]', modseq TEXT, last_seen_at TEXT NOT NULL,
      PRIMARY KEY (folder_id, uid))`);
    db.exec(`INSERT INTO mail_message_folders (message_id, folder_id, uid, last_seen_at)
      VALUES ('m', 'f', 9, 't'), ('m', 'f', 4, 't'), ('m', 'g', 9, 't')`);
  });
  const store = new MailDatabase(dataDir);
  expect(store.all('SELECT folder_id, uid FROM mail_message_folders ORDER BY folder_id')).toEqual([
    { folder_id: 'f', uid: 4 },
    { folder_id: 'g', uid: 9 },
  ]);
  const again = `INSERT INTO mail_message_folders (message_id, folder_id, uid, last_seen_at)
    VALUES ('m', 'f', 5, 't')`;
  store.run('PRAGMA foreign_keys = OFF');
  expect(() => store.run(again)).toThrow('UNIQUE');
  store.close();
});

test('refuses a file of a newer version and leaves it as it is', () => {
  oldFile(5, () => {});
  const before = readFileSync(file);
  expect(() => new MailDatabase(dataDir)).toThrow();
  expect(readFileSync(file)).toEqual(before);
});

test('finds messages by what they say now', () => {
  const store = new MailDatabase(dataDir);
  const found = (word: string) => store.all('SELECT rowid FROM mail_fts WHERE mail_fts MATCH ?', word).length;
  addAccount({ exec: sql => store.run(sql) as any }, 'a');
  store.run(`INSERT INTO mail_messages (id, account_id, message_key, subject, text_body, addresses, message_date,
    created_at, updated_at) VALUES ('m', 'a', 'k', 'harvest', 'apples', 'ann@example.com', 't', 't', 't')`);
  expect([found('harvest'), found('apples'), found('ann')]).toEqual([1, 1, 1]);
  store.run("UPDATE mail_messages SET is_read = 1, thread_id = 'x'");
  expect(found('apples')).toBe(1);
  store.run("UPDATE mail_messages SET text_body = 'pears'");
  expect([found('apples'), found('pears')]).toEqual([0, 1]);
  store.run('DELETE FROM mail_accounts');
  expect(found('pears')).toBe(0);
  // Throws when the index differs from the messages.
  store.run("INSERT INTO mail_fts (mail_fts) VALUES ('integrity-check')");
  store.close();
  store.close();
});
