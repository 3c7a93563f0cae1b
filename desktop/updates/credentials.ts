const CREDENTIAL_HEADERS = [
  'authorization',
  'proxy-authorization',
  'cookie',
  'x-api-key',
  'x-admin-token',
  'x-member-token',
  'x-member-id',
  'x-device-token',
  'x-instance-id',
];

/** The headers that may go to an address: only the company's own server, if there is one, gets credentials. */
export function headersFor(
  url: string,
  headers: Record<string, string>,
  company: string | null,
): Record<string, string> {
  if (company && URL.parse(url)?.origin === company) return headers;
  const harmless = Object.entries(headers).filter(
    ([name]) => !CREDENTIAL_HEADERS.includes(name.toLowerCase()),
  );
  return Object.fromEntries(harmless);
}
