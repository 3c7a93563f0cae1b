/** What proves who asks. Another origin than the one it was meant for never gets it. */
export const CREDENTIAL_HEADERS = [
  'authorization',
  'proxy-authorization',
  'cookie',
  'x-api-key',
  'x-admin-token',
  'x-member-token',
  'x-device-token',
];

export function withoutCredentials(headers: NonNullable<RequestInit['headers']>): Headers {
  const kept = new Headers(headers);
  for (const name of CREDENTIAL_HEADERS) kept.delete(name);
  return kept;
}
