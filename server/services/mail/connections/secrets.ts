/*
 * Stores each account's password as a small JSON record, encrypted by a broker whose key lies in
 * the same folder. Changes return a function that restores the earlier state, so a caller can take
 * them back if a later step fails. A missing file means that there is no password, while one that
 * can't be understood is an error.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { isNoSuchFile } from '../../../shared/isNoSuchFile.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { removeUnfinishedFiles, replaceFile } from '../../../storage/jsonFile.ts';
import { isLocalId } from '../ids.ts';
import { LocalSecretBroker } from './secretBroker.ts';

/** The passwords of the accounts, each encrypted in a file of its own; never in plain text. */
export class MailSecrets {
  readonly #dir: string;
  readonly #broker: LocalSecretBroker;

  constructor(dataDir: string) {
    this.#dir = join(dataDir, 'mail', 'secrets');
    mkdirSync(this.#dir, { recursive: true, mode: 0o700 });
    removeUnfinishedFiles(this.#dir);
    // The broker reads or writes its key while it is constructed, so the folder has to exist by
    // now.
    this.#broker = new LocalSecretBroker(this.#dir);
  }

  /** Answers what puts back the password that was there before. */
  save(accountId: string, password: string): () => void {
    const file = this.#file(accountId);
    if (typeof password !== 'string' || !password) throw secretError('empty');
    // Has to come before the write, as it reads the file that is about to be replaced.
    const undo = restoring(file);
    const record = { version: 1, ciphertext: this.#broker.encrypt(password) };
    replaceFile(file, JSON.stringify(record), { ownerOnly: true });
    return undo;
  }

  get(accountId: string): string | undefined {
    const text = readIfThere(this.#file(accountId));
    if (text === undefined) return undefined;
    const record = parse(text);
    if (!isRecord(record) || record.version !== 1 || typeof record.ciphertext !== 'string') {
      throw secretError('invalid');
    }
    return this.#broker.decrypt(record.ciphertext);
  }

  /** As `save`, answers what undoes it. */
  clear(accountId: string): () => void {
    const file = this.#file(accountId);
    const undo = restoring(file);
    rmSync(file, { force: true });
    return undo;
  }

  #file(accountId: string): string {
    // The id becomes part of a path, so one like "../mail-1" must not get past this check.
    if (!isLocalId(accountId)) throw secretError('badAccountId');
    return join(this.#dir, `${accountId}.json`);
  }
}

function restoring(file: string): () => void {
  // Kept as the encrypted text of the file, so undoing needs no decryption and brings back the
  // same record.
  const before = readIfThere(file);
  return () => {
    // There was no password before, so undoing means removing the file.
    if (before === undefined) rmSync(file, { force: true });
    else replaceFile(file, before, { ownerOnly: true });
  };
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    // Other failures, such as a lack of permission, must not look like a password that was never
    // saved.
    if (isNoSuchFile(error)) return undefined;
    throw error;
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw secretError('unreadable');
  }
}

function secretError(reason: 'empty' | 'invalid' | 'unreadable' | 'badAccountId'): Refusal {
  return new Refusal(400, t(`mail.secret.${reason}`), { code: 'MAIL_SECRET_ERROR' });
}
