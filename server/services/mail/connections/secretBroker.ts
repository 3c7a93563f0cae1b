import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { setAside } from '../setAside.ts';

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Encrypts with a random key that lies in the given folder; no keychain of the system is needed. */
export class LocalSecretBroker {
  readonly #key: Buffer;

  constructor(dir: string) {
    const file = join(dir, '.local-key');
    const stored = lstatSync(file, { throwIfNoEntry: false }) && readFileSync(file);
    // Without its key no password can be read again, so whatever is there is kept.
    if (stored && stored.length !== KEY_BYTES) setAside(file);
    this.#key = stored?.length === KEY_BYTES ? stored : randomBytes(KEY_BYTES);
    if (this.#key !== stored) replaceFile(file, this.#key, { ownerOnly: true });
  }

  /** Base64 of the initialisation vector, the authentication tag and the encrypted text. */
  encrypt(text: string): string {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.#key, iv);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), encrypted]).toString('base64');
  }

  decrypt(ciphertext: string): string {
    const bytes = Buffer.from(ciphertext, 'base64');
    if (bytes.length <= IV_BYTES + TAG_BYTES) {
      throw new Refusal(400, t('mail.secret.invalid'), { code: 'MAIL_SECRET_ERROR' });
    }
    const decipher = createDecipheriv('aes-256-gcm', this.#key, bytes.subarray(0, IV_BYTES));
    decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    const encrypted = bytes.subarray(IV_BYTES + TAG_BYTES);
    try {
      return Buffer.concat([decipher.update(encrypted), decipher.final()]).toString('utf8');
    } catch {
      // It is damaged, or was written with another key.
      throw new Refusal(400, t('mail.secret.unreadable'), { code: 'MAIL_SECRET_ERROR' });
    }
  }
}
