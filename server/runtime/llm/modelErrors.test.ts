import { afterAll, beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { ModelError } from './errors.ts';
import { translateLlmError } from './modelErrors.ts';

beforeAll(() => setLocale('en-US'));
afterAll(() => setLocale('system'));

test.each<[number | undefined, string, string]>([
  [429, 'Requests to the API have exceeded the limit', 'Rate limit hit'],
  [401, 'Incorrect API key provided', 'The API key is invalid'],
  [403, 'Access denied', 'The model service denied access'],
  [404, 'no body', 'The model does not exist'],
  [400, 'API key not valid. Please pass a valid API key.', 'The API key is invalid'],
  [400, 'Incorrect API key provided: xa***', 'The API key is invalid'],
  [400, 'Your credit balance is too low to access the API.', 'insufficient balance'],
  [407, 'Proxy Authentication Required', 'The proxy refuses'],
  [402, 'Pay first', 'insufficient balance'],
  [undefined, 'Insufficient Balance', 'insufficient balance'],
  [429, 'Stop: insufficient_quota', 'insufficient balance'],
  [400, 'messages: content.type must be one of text', 'does not support'],
  [400, 'Unsupported value:\n"messages[0]" holds an image', 'does not support'],
  [400, 'max_tokens must be at most 429', 'rejected the request (400)'],
  [500, 'Connection error.', 'connection to the model service was interrupted'],
  [502, 'Bad gateway', 'encountered a server error (502)'],
  [undefined, 'litellm.InternalServerError: overloaded', 'encountered a server error (5xx)'],
])('explains %s %j', (status, message, explanation) => {
  const error = new ModelError({ status, message });
  const text = translateLlmError(error);
  expect(text).toContain(explanation);
  expect(text.endsWith(error.message)).toBe(true);
});

test('explains what another error wraps', () => {
  const error = new Error('The review failed', {
    cause: new ModelError({ status: 429, message: 'Slow down' }),
  });
  expect(translateLlmError(error)).toMatch(/^Rate limit hit.*The review failed$/);
});

test.each(['The model answered nothing', 'port 5123 is taken', 'It took 429 ms', ''])(
  'leaves %j as it is',
  raw => expect(translateLlmError(new Error(raw))).toBe(raw),
);
