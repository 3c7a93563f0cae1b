/**
 * Blanks credentials by the key, option or scheme before them, then folds whitespace into single
 * spaces.
 */
const KEYS = [
  ...['device_code', 'access_token', 'refresh_token', 'app_secret', 'client_secret', 'user_code'].map(key =>
    key.replace('_', '[_-]?'),
  ),
  'token',
  'secret',
  'authorization',
].join('|');

/**
 * Bearer goes first: in `authorization: Bearer abc` the key rule would replace just the word
 * Bearer and leave `abc`.
 */
const SECRETS: [RegExp, string][] = [
  [/bearer\s+\S+/gi, 'Bearer [redacted]'],
  [new RegExp(`((?:${KEYS})["']?\\s*[:=]\\s*["']?)[^"',\\s}&]+`, 'gi'), '$1[redacted]'],
  [/(--(?:device-code|access-token|app-secret|client-secret)\s+)\S+/gi, '$1[redacted]'],
];

/** What a tool prints on one line, without the credentials in it. */
export function redactCliText(text: string): string {
  const safe = SECRETS.reduce((rest, [secret, shown]) => rest.replace(secret, shown), text);
  return safe.replace(/\s+/g, ' ').trim();
}
