import { mkdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { holdUntilCommit } from '../../../shared/afterCommit.ts';
import { SCHEMA_VERSION } from './migrate.ts';
import { openFile } from './open.ts';
import { Statements } from './statements.ts';

export { SCHEMA_VERSION };

/** All mail that this computer knows: what was synchronised, drafted and sent. */
export class MailDatabase extends Statements {
  readonly dataDir: string;
  /** `mail/` in the data directory. */
  readonly dir: string;
  readonly file: string;
  readonly attachmentsDir: string;

  /** Opens the file, makes it if there is none, and brings its schema up to date. */
  constructor(dataDir: string, onDamage?: () => void) {
    if (!dataDir || !isAbsolute(dataDir)) throw new Error(t('mail.database.noDataDir'));
    const dir = join(dataDir, 'mail');
    const attachmentsDir = join(dir, 'attachments');
    mkdirSync(attachmentsDir, { recursive: true, mode: 0o700 });
    const file = join(dir, 'mail.db');
    super(openFile(file), onDamage);
    this.dataDir = dataDir;
    this.dir = dir;
    this.file = file;
    this.attachmentsDir = attachmentsDir;
  }

  /** Stores all that `work` writes, or nothing; it can't wait for anything. */
  transaction<Result>(work: () => Result extends PromiseLike<unknown> ? never : Result): Result {
    return holdUntilCommit(() => this.db.transaction(work).immediate());
  }

  /** As `transaction`, and it outlives a loss of power; others outlive the end of the backend alone. */
  lastingTransaction<Result>(work: () => Result extends PromiseLike<unknown> ? never : Result): Result {
    this.db.pragma('synchronous = FULL');
    try {
      return this.transaction(work);
    } finally {
      this.db.pragma('synchronous = NORMAL');
    }
  }
}
