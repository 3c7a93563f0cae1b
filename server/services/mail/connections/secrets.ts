import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { removeUnfinishedFiles, replaceFile } from '../../../storage/jsonFile.ts';
import { isLocalId } from '../ids.ts';
import { LocalSecretBroker, type SecretBroker } from './secretBroker.ts';

/** The passwords of the accounts, each encrypted in a file of its own; never in plain text. */
export class MailSecrets {
  readonly #dir: string;
  readonly #broker: SecretBroker;

  constructor(dataDir: string, broker?: SecretBroker) {
    this.#dir = join(dataDir, 'mail', 'secrets');
    mkdirSync(this.#dir, { recursive: true, mode: 0o700 });
    removeUnfinishedFiles(this.#dir);
    this.#broker = broker ?? new LocalSecretBroker(this.#dir);
  }

  async save(accountId: string, password: string): Promise<void> {
    const file = this.#file(accountId);
    if (typeof password !== 'string' || !password) throw secretError('empty');
    const ciphertext = await this.#broker.encrypt(password);
    replaceFile(file, JSON.stringify({ version: 1, ciphertext }), { ownerOnly: true });
  }

  async get(accountId: string): Promise<string | undefined> {
    const text = readIfThere(this.#file(accountId));
    if (text === undefined) return undefined;
    const record = parse(text);
    if (!isRecord(record) || record.version !== 1 || typeof record.ciphertext !== 'string') {
      throw secretError('invalid');
    }
    return this.#broker.decrypt(record.ciphertext);
  }

  clear(accountId: string): void {
    rmSync(this.#file(accountId), { force: true });
  }

  #file(accountId: string): string {
    if (!isLocalId(accountId)) throw secretError('badAccountId');
    return join(this.#dir, `${accountId}.json`);
  }
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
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
