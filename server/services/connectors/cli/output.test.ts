/*
 * Pins down how a result is picked out of mixed tool output, how a failure becomes a one-line
 * message, and how credentials are blanked.
 */
import { expect, test } from 'vitest';
import { CliError } from './managedProcess.ts';
import { parseJsonOutput } from './output.ts';
import { redactCliText } from './redact.ts';

// Two records in a row parse neither whole nor from first to last brace, so the last line that
// starts with a brace wins.
test.each([
  ['warning: old\n{"a": 1}\nbye', { a: 1 }],
  ['{"a": 1}\n{"a": 2}', { a: 2 }],
  ['{\n  "a": {\n    "b": 1\n  }\n}', { a: { b: 1 } }],
])('finds the result in %j', (output, result) => {
  expect(parseJsonOutput(output)).toEqual(result);
});

test('says when there is none', () => {
  expect(() => parseJsonOutput('done')).toThrow('CLI returned no JSON result');
});

const failure = (stderr: string, stdout = '', code: number | null = 2, signal: string | null = null) =>
  new CliError({ code, signal }, stdout, stderr);

test('tells what the official tools complain about, wherever and however they print it', () => {
  const error = {
    message: 'Forbidden',
    missing_scopes: ['im', 'chat'],
    hint: 'Ask',
    console_url: 'https://x',
  };
  // The report spans several lines after a note, so it is parsed from its opening brace to the
  // last closing one.
  const scopes = failure(`note\n${JSON.stringify({ ok: false, error }, null, 2)}\n`);
  expect(scopes.message).toBe('CLI exited with code 2: Forbidden | missing_scopes: im, chat | Ask');
  expect(scopes.consoleUrl).toBe('https://x');
  // With nothing on stderr, the report comes from stdout.
  const refused = failure('', '{\n  "errcode": 40058,\n  "errmsg": "no such chat"\n}');
  expect(refused.message).toBe('CLI exited with code 2: no such chat (40058)');
  expect(failure('').message).toBe('CLI exited with code 2');
  expect(failure('', '', null, 'SIGKILL')).toMatchObject({
    message: 'CLI exited with code SIGKILL',
    code: null,
  });
});

// Keys match in any case and without a separator, so `deviceCode` counts, and `&` ends its value.
test.each([
  ['Authorization failed: Bearer abc.def\nagain', 'Authorization failed: Bearer [redacted] again'],
  ['{"access_token": "abc", "a": 1}', '{"access_token": "[redacted]", "a": 1}'],
  ['run --app-secret abc now', 'run --app-secret [redacted] now'],
  ['deviceCode=abc&x=1', 'deviceCode=[redacted]&x=1'],
])('hides the secret in %j', (text, safe) => {
  expect(redactCliText(text)).toBe(safe);
});
