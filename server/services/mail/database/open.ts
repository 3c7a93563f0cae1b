import Database from 'better-sqlite3';
import { t } from '../../../i18n/index.ts';
import { migrate, SCHEMA_VERSION } from './migrate.ts';

/** Opens a file of mail, makes it if there is none, and brings its schema up to date. */
export function openFile(file: string): Database.Database {
  const db = new Database(file);
  try {
    const version = db.pragma('user_version', { simple: true }) as number;
    // Before the first setting: such a file stays as it is.
    if (version > SCHEMA_VERSION) throw new Error(t('mail.database.tooNew'));
    db.pragma('journal_mode = WAL');
    db.pragma('foreign_keys = ON');
    db.pragma('busy_timeout = 5000');
    // What is deleted can't be read in the file any more.
    db.pragma('secure_delete = ON');
    migrate(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
