/*
 * Holds the wording of a failure and the decision to retry it together. Most cases build a
 * ModelError from a status and a vendor's message, then look for a fragment of the explanation in
 * the translated text. Cases about the window, pictures and rate limits pass the same error to the
 * retry check too, so that the two can't drift apart. The last tests cover errors that wrap a
 * ModelError or aren't one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { isRetryableStreamError } from './ask/index.ts';
import { ModelError } from './errors.ts';
import { translateLlmError } from './modelErrors.ts';

// The expected fragments are English, so the locale has to be set before any case runs.
beforeAll(() => setLocale('en-US'));
afterAll(() => setLocale('system'));

// Words outweigh the status: 429 with insufficient_quota is about balance, and 400 with a bad key
// is about the key. A number within the text doesn't: "at most 429" under 400 stays a rejected
// request.
test.each<[number | undefined, string, string]>([
  [429, 'Requests to the API have exceeded the limit', 'Rate limit hit'],
  [401, 'Incorrect API key provided', 'The API key is invalid'],
  [403, 'Access denied', 'The model service denied access'],
  [404, 'no body', 'The model does not exist'],
  [400, 'API key not valid. Please pass a valid API key.', 'The API key is invalid'],
  [400, 'Incorrect API key provided: xa***', 'The API key is invalid'],
  [400, 'Your credit balance is too low to access the API.', 'insufficient balance'],
  [413, 'Payload Too Large', '"Context Window" in the model\'s "Advanced Options"'],
  [502, "Connection error: box:80 doesn't speak https", 'begin with http://'],
  [407, 'Proxy Authentication Required', 'The proxy refuses'],
  [402, 'Pay first', 'insufficient balance'],
  [undefined, 'Insufficient Balance', 'insufficient balance'],
  [429, 'Stop: insufficient_quota', 'insufficient balance'],
  [400, 'messages: content.type must be one of text', 'does not support'],
  [400, 'Unsupported value:\n"messages[0]" holds an image', 'does not support'],
  [400, 'max_tokens must be at most 429', 'rejected the request (400)'],
  [400, 'The input image exceeds 20 MB', 'rejected the request (400)'],
  [500, 'Connection error.', 'connection to the model service was interrupted'],
  [502, 'Bad gateway', 'encountered a server error (502)'],
  [undefined, 'litellm.InternalServerError: overloaded', 'encountered a server error (5xx)'],
])('explains %s %j', (status, message, explanation) => {
  const error = new ModelError({ status, message });
  const text = translateLlmError(error);
  expect(text).toContain(explanation);
  // Compared with error.message because the constructor puts the status in front: 404 and "no
  // body" give "404 no body".
  expect(text.endsWith(error.message)).toBe(true);
});

// The row on tokens per minute belongs here: 35000 requested against a limit of 30000 won't fit
// however long one waits.
test.each([
  "This model's maximum context length is 8192 tokens. However, your messages resulted in 9000 tokens.",
  'request (9000 tokens) exceeds the available context size (8192 tokens), try increasing it',
  'Your input exceeds the context window of this model.',
  'prompt is too long: 201000 tokens > 200000 maximum',
  'Input is too long for requested model.',
  'Prompt exceeds max length',
  'Range of input length should be [1, 30720]',
  'The input token count (9000) exceeds the maximum number of tokens allowed (8192).',
  'The decoder prompt (length 9000) is longer than the maximum model length of 8192.',
  "This model's maximum prompt length is 8192 but the request contains 9000 tokens.",
  'Invalid request: Your request exceeded model token limit: 8192',
  'Please reduce the length of the messages or completion.',
  'too many tokens: total number of tokens in the prompt cannot exceed 4081',
  'Input validation error: `inputs` tokens + `max_new_tokens` must be <= 4097. Given: 5000',
  'length of prompt_tokens (9000) must be less than max_seq_len (8192).',
  'Request too large for m on tokens per min (TPM): Limit 30000, Requested 35000.',
  '输入内容过长',
])('knows a request that is longer than the window from %j, and sends none again', message => {
  // By status alone 429 and 500 would be retried; the wording has to be checked first.
  for (const status of [400, 429, 500]) {
    const error = new ModelError({ status, message });
    expect(translateLlmError(error)).toContain('"Context Window"');
    expect(isRetryableStreamError(error)).toBe(false);
  }
});

// The rows with 500 depend on their wording to stop a retry, while 404 would stop it anyway.
test.each([
  [500, 'image input is not supported - hint: if this is unexpected, you may need to provide the mmproj'],
  [500, 'this model is missing data required for image input'],
  [404, 'No endpoints found that support image input'],
])('knows a model that takes no pictures from %i %j, and sends it none again', (status, message) => {
  const error = new ModelError({ status, message });
  expect(translateLlmError(error)).toContain('does not support');
  expect(isRetryableStreamError(error)).toBe(false);
});

// These pass with time: 2000 tokens fit a limit of 10000 once the 9000 used have lapsed. None may
// match TOO_LONG, even where input_token_count appears.
test.each([
  'Rate limit reached on tokens per min (TPM): Limit 10000, Used 9000, Requested 2000.',
  'Your requests to m have exceeded the token rate limit of your current tier.',
  'The request exceeded the rate limit: 10000 tokens per minute',
  'Quota exceeded for metric: generate_content_free_tier_input_token_count, limit: 250000',
])('takes %j for a limit that passes', message => {
  const error = new ModelError({ status: 429, message });
  expect(translateLlmError(error)).toContain('Rate limit hit');
  expect(isRetryableStreamError(error)).toBe(true);
});

test('explains what another error wraps', () => {
  const error = new Error('The review failed', {
    cause: new ModelError({ status: 429, message: 'Slow down' }),
  });
  // The explanation comes from the cause, yet the text ends with the outer message.
  expect(translateLlmError(error)).toMatch(/^Rate limit hit.*The review failed$/);
});

// The text matches TOO_LONG and the status is 500, yet the Refusal must come through unchanged.
test('leaves what the workbench itself says of a window', () => {
  const text = '当前对话上下文超出模型限制（约 8000 tokens）';
  expect(translateLlmError(new Refusal(500, text, { code: 'WINDOW_FULL' }))).toBe(text);
});

// Digits such as 5123 or 429 in a plain error must not be taken for a status, and an empty message
// stays empty.
test.each(['The model answered nothing', 'port 5123 is taken', 'It took 429 ms', ''])(
  'leaves %j as it is',
  raw => expect(translateLlmError(new Error(raw))).toBe(raw),
);
