import { expect, test } from 'vitest';
import { envWithoutKeys } from './envKeys.ts';

const LONG = '4f9a0c2b7d1e8a6f3c5b9d0e';

test.each([
  'OPENAI_API_KEY_2=abc',
  'SECRET_KEY_BASE=abc',
  'DB_PASSWORD_PROD="a b # c"',
  "export dbPassword='abc'",
  '# OLD_TOKEN = abc',
  'OPENAIKEY=abc',
  'ACCESS_TOKEN_SHOP: abc',
  'MAP_KEY=abc',
  `STRIPE=sk_live_${LONG}`,
  `STRIPE=${LONG}`,
  `ANY='xY7${LONG}+/Ab9=='`,
  'HEROKU=1f0c8a52-7a51-4c1e-9d5b-0d1f2a3b4c5d',
  'PRIVATE_KEY="-----BEGIN KEY-----\nabc\n-----END KEY-----"',
])('the key of %j stays here, and the next line goes along', line => {
  const [name] = /^.*?[=:]\s*/.exec(line)!;
  expect(envWithoutKeys(`A=1\r\n${line}\r\nPORT=3000`, () => false)).toBe(`A=1\r\n${name}\r\nPORT=3000`);
});

test.each([
  'NODE_ENV=production',
  'DATA_DIR=./data',
  'API=https://shop.example/v1/items?page=2',
  'TOKEN_URL=https://shop.example/token',
  'MAX_TOKENS=4096',
  'TOKEN_TTL=15m',
  'PASSWORD_MIN_LENGTH=8',
  'KEYBOARD=us',
  'MONKEY=yes',
  'JWT_ALGORITHM=HS256',
  'MODEL=meta-llama/Meta-Llama-3-8B-Instruct-2024',
  'TLS_KEY=./server.key',
  'API_KEY=$SHOP_KEY',
  'API_KEY=decided',
  '# The keys are in the vault',
  'GREETING="Hello\nWorld" # both lines',
])('what the program needs stays in %j', line => {
  expect(envWithoutKeys(line, value => value === 'decided')).toBe(line);
});

test.each([
  ['postgres://ann:p@db:5432/shop', 'postgres://ann:@db:5432/shop'],
  [`https://${LONG}@errors.example/7`, 'https://@errors.example/7'],
])('of the address %s, the login stays here', (address, rest) => {
  expect(envWithoutKeys(`AT=${address}`, () => false)).toBe(`AT=${rest}`);
});
