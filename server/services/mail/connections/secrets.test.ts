/*
 * Tests the stored passwords through real files in a temporary folder, new for each test. A second
 * `MailSecrets` on the same folder plays the restart: it shares nothing with the first but what
 * lies on disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { OWNER_ONLY } from '../../../../testing/unixTest.ts';
import { listAside } from '../setAside.ts';
import { MailSecrets } from './secrets.ts';

let dataDir: string;
let dir: string;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'mail-secrets-'));
  dir = join(dataDir, 'mail', 'secrets');
});
afterEach(() => rmSync(dataDir, { recursive: true }));

const stored = () => JSON.parse(readFileSync(join(dir, 'mail-1.json'), 'utf8'));

test('keeps passwords encrypted, and readable after a restart', () => {
  const secrets = new MailSecrets(dataDir);
  expect(secrets.get('mail-1')).toBeUndefined();
  secrets.save('mail-1', 'x');
  const first = stored();
  // 12 bytes of initialisation vector, 16 of authentication tag and one for the "x".
  expect(Buffer.from(first.ciphertext, 'base64')).toHaveLength(29);
  secrets.save('mail-1', '密码');
  secrets.save('mail-1', 'x');
  // Each encryption draws a new vector, so the same password doesn't give the same text twice.
  expect(stored().ciphertext).not.toBe(first.ciphertext);
  expect(new MailSecrets(dataDir).get('mail-1')).toBe('x');
  expect(readdirSync(dir).sort()).toEqual(['.local-key', 'mail-1.json']);
  for (const name of readdirSync(dir)) expect(statSync(join(dir, name)).mode & 0o777).toBe(OWNER_ONLY);
  const undo = secrets.clear('mail-1');
  expect(secrets.get('mail-1')).toBeUndefined();
  undo();
  expect(secrets.get('mail-1')).toBe('x');
});

test('refuses what it can’t keep or read', () => {
  const secrets = new MailSecrets(dataDir);
  secrets.save('mail-1', 'secret');
  for (const id of ['../mail-1', 'a.b', 'x'.repeat(129), '']) {
    const refused = { code: 'MAIL_SECRET_ERROR' };
    expect(() => secrets.save(id, 'p')).toThrow(expect.objectContaining(refused));
    expect(() => secrets.get(id)).toThrow(expect.objectContaining(refused));
    expect(() => secrets.clear(id)).toThrow();
  }
  // The empty password is refused before anything is written, so the old one remains.
  expect(() => secrets.save('mail-1', '')).toThrow(expect.objectContaining({ code: 'MAIL_SECRET_ERROR' }));
  expect(secrets.get('mail-1')).toBe('secret');

  const bytes = Buffer.from(stored().ciphertext, 'base64');
  // The encrypted text begins at byte 28, so this flips a bit within it and the authentication tag
  // no longer matches.
  bytes[30]! ^= 1;
  // Broken JSON, an unknown version, and a ciphertext of three bytes, too short to hold even the
  // vector.
  const damaged = ['{', '{"version":2,"ciphertext":""}', '{"version":1,"ciphertext":"AAAA"}'];
  for (const text of [...damaged, JSON.stringify({ version: 1, ciphertext: bytes.toString('base64') })]) {
    writeFileSync(join(dir, 'mail-1.json'), text);
    expect(() => secrets.get('mail-1')).toThrow();
  }
});

test('keeps a damaged key beside a new one, and asks for the passwords again', () => {
  new MailSecrets(dataDir).save('mail-1', 'secret');
  // One byte short of a key.
  writeFileSync(join(dir, '.local-key'), Buffer.alloc(31));
  const secrets = new MailSecrets(dataDir);
  const [aside] = listAside(dir);
  expect(readFileSync(aside!)).toHaveLength(31);
  // The password file is intact, but was encrypted with the key now set aside.
  expect(() => secrets.get('mail-1')).toThrow('enter it again');
  secrets.save('mail-1', 'secret');
  expect(new MailSecrets(dataDir).get('mail-1')).toBe('secret');
  // The last start found the new key usable and set nothing more aside.
  expect(listAside(dir)).toEqual([aside]);
});
