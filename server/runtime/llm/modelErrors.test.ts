import { afterAll, beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { translateLlmError } from './modelErrors.ts';

beforeAll(() => setLocale('en-US'));
afterAll(() => setLocale('system'));

test.each([
  ['429 {"error":{"message":"Requests to the API have exceeded the limit"}}', 'Rate limit hit'],
  [
    '401 {"error":"{\\"error\\":{\\"message\\":\\"Incorrect API key provided\\"}}"}',
    'The API key is invalid',
  ],
  ['403 <html><body><h1>Access denied</h1></body></html>', 'The model service denied access'],
  ['404 no body', 'The model does not exist'],
  ['402 {"message":"Insufficient Balance"}', 'insufficient balance'],
  ['400 messages: content.type must be one of text', 'does not support'],
  ['400 Unsupported value:\n"messages[0]" holds an image', 'does not support'],
  ['400 max_tokens is too large', 'rejected the request (400)'],
  ['500 {"error":{"message":"Connection error."}}', 'connection to the model service was interrupted'],
  ['502 <html><title>Bad gateway</title></html>', 'encountered a server error (502)'],
  ['litellm.InternalServerError: overloaded', 'encountered a server error (5xx)'],
])('explains %j', (raw, explanation) => {
  const text = translateLlmError(raw);
  expect(text).toContain(explanation);
  expect(text.endsWith(raw)).toBe(true);
});

test.each(['The model answered nothing', 'port 5123 is taken', ''])('leaves %j as it is', raw => {
  expect(translateLlmError(raw)).toBe(raw);
});
