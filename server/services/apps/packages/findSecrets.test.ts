import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findInFiles, withoutSecrets } from './export/files.ts';

const BODY = 'MIIEvQIBADANBgkqhkiG9w0BAQEFAASCBKcwggSjAgEAAoIBAQC7VJTUt9Us8cKj';
const KEY = `-----BEGIN PRIVATE KEY-----\\n${BODY}\\n-----END PRIVATE KEY-----`;
/** Without a long row of letters and digits. */
const SHORT = `-----BEGIN PRIVATE KEY-----\nMC4CAQAwBQYDK2Vw/CIEIBs+Yq3TfZ/Jx0aWm+Rk9Pd/u5LhNc7+EgVoXiAb2Qs\n-----END PRIVATE KEY-----`;
const PEM = KEY.replaceAll('\\n', '\n');

test.each<[name: string, text: string, found: string[]]>([
  ['service-account.json', `{"type": "service_account", "private_key": "${KEY}\\n"}`, [KEY]],
  ['deploy.sh', `cat <<END\n${PEM}\nEND`, [PEM]],
  ['id.yaml', `key: |\n  ${SHORT.replaceAll('\n', '\n  ')}`, [SHORT.replaceAll('\n', '\n  ')]],
  ['sign.js', 'pem = "-----BEGIN PRIVATE KEY-----\\n" + key + "\\n-----END PRIVATE KEY-----"', []],
  [
    'db.json',
    '{"db":{"password":"hunter2-of,the}shop","token":"s3cret-pass","secretAccessKey":"wJalr/K7MDENG"}}',
    ['hunter2-of,the}shop', 's3cret-pass', 'wJalr/K7MDENG'],
  ],
  [
    'app.yaml',
    'db:\n  dbPassword: S3cret!pass # of Ann\n  pwd: \'p@ssword\'\n  client-secret: "19840112x"\n',
    ['S3cret!pass', 'p@ssword', '19840112x'],
  ],
  ['compose.yml', 'environment:\n  - DB_PASSWORD=s3cretpw1\n  - DB_TOKEN={{TOKEN_1}}\n', ['s3cretpw1']],
  ['config.js', 'const password = check1(); const x = { password: readFrom2("a") }', []],
  [
    'texts.json',
    `{"password": "Password", "newPassword": "New password 2", "token": "login.token2", "secret": "your-secret", "passphrase": "oauth2_token", "secret": "/run/secrets/db1",
      "pwd": "密码长度至少8位", "passwd": "\\u5bc6\\u7801\\u957f", "oauth-token": "^10.0.0-beta", "password": "{{input.PASS1}}",
      "token": "https://shop.example/token1", "tokens": "4f9a0c2b", "password": "Password:", "passphrase": "password2",
      "password": "input[type=password]"}`,
    [],
  ],
])('of %s, nothing but its secrets is named', async (name, text, found) => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-secrets-'));
  mkdirSync(join(folder, 'runtime'));
  writeFileSync(join(folder, 'runtime', name), text);
  const secrets = await findInFiles(new Map([['runtime', join(folder, 'runtime')]]));
  expect(secrets.map(({ value }) => value)).toEqual(found);
  for (const { preview, value } of secrets) expect(preview).not.toContain(value.slice(0, 40));
});

test.each([
  [
    'a.json',
    '{"token": 12345678, "note": "the token: 12345678, or so"}',
    '{"token": "{{T}}", "note": "the token: {{T}}, or so"}',
  ],
  [
    'a.yaml',
    'db:\n  password: 12345678 # mine\n  pwd: "12345678"',
    'db:\n  password: "{{T}}" # mine\n  pwd: "{{T}}"',
  ],
])('a file of data can be read without its secrets: %s', async (name, text, rest) => {
  const file = join(mkdtempSync(join(tmpdir(), 'vantrel-secrets-')), name);
  writeFileSync(file, text);
  const members = [{ path: `runtime/${name}`, file, bytes: text.length }];
  const packed = withoutSecrets(members, [{ from: '12345678', to: '{{T}}' }], () => true);
  expect(String((await packed.next()).value!.text)).toBe(rest);
});
