import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type Database from 'better-sqlite3';
import { renameSync } from '../../../shared/rename.ts';
import { asideName, setAside } from '../setAside.ts';
import { openFile } from './open.ts';
import { COMPANIONS, openDamaged } from './openDamaged.ts';

/** What no mail server has, in an order in which each finds what it refers to. */
const OWN_TABLES = ['mail_accounts', 'mail_drafts', 'mail_outbox', 'mail_send_attempts'];

/**
 * Sets the damaged database of a mail folder aside, and puts one in its place that holds what can still be read of the
 * user's own; the mails come from their servers again. Nobody may have the file open.
 */
export function repairDatabase(folder: string): void {
  const file = join(folder, 'mail.db');
  const repaired = `${file}.repaired`;
  for (const end of ['', ...COMPANIONS]) rmSync(repaired + end, { force: true });
  openFile(repaired).close();
  const damaged = openDamaged(file, repaired);
  if (damaged) {
    const target = openFile(repaired);
    try {
      takeOver(damaged.db, target);
    } finally {
      damaged.close();
      target.close();
    }
  }
  const aside = asideName(file);
  setAside(file, aside);
  for (const end of COMPANIONS) if (existsSync(file + end)) renameSync(file + end, aside + end);
  renameSync(repaired, file);
}

function takeOver(source: Database.Database, target: Database.Database): void {
  target.pragma('foreign_keys = OFF');
  target.transaction(() => {
    for (const table of OWN_TABLES) copyRows(source, target, table);
    // Of a damaged file, anything may have been read for an account.
    target.exec(`
      DELETE FROM mail_accounts WHERE email NOT LIKE '%_@_%' OR typeof(imap_port) <> 'integer';
      DELETE FROM mail_drafts WHERE account_id NOT IN (SELECT id FROM mail_accounts);
      DELETE FROM mail_outbox WHERE account_id NOT IN (SELECT id FROM mail_accounts);
      UPDATE mail_outbox SET draft_id = NULL WHERE draft_id NOT IN (SELECT id FROM mail_drafts);
      DELETE FROM mail_send_attempts WHERE outbox_id NOT IN (SELECT id FROM mail_outbox);
    `);
  })();
}

function copyRows(source: Database.Database, target: Database.Database, table: string): void {
  const known = (target.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name);
  for (const row of readableRows(source, table)) {
    const names = known.filter(name => row[name] !== undefined);
    const places = names.map(name => `@${name}`).join(', ');
    target.prepare(`INSERT OR IGNORE INTO ${table} (${names.join(', ')}) VALUES (${places})`).run(row);
  }
}

/** The rows up to where the file is damaged, and then those from its end. */
function* readableRows(source: Database.Database, table: string): Generator<Record<string, unknown>> {
  for (const order of ['ASC', 'DESC']) {
    try {
      const rows = source.prepare(`SELECT * FROM ${table} ORDER BY rowid ${order}`).iterate();
      yield* rows as Iterable<Record<string, unknown>>;
      return;
    } catch (error) {
      console.warn(`[Mail] Not all of ${table} can be read:`, (error as Error).message);
    }
  }
}
