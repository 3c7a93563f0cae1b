import { CREDENTIAL_HEADERS } from '../../server/shared/outside/index.ts';

/** Updates may come from anywhere: the company's mirror needs to know neither who asks nor from where. */
const PRIVATE_HEADERS = [...CREDENTIAL_HEADERS, 'x-member-id', 'x-instance-id'];

/** The headers that may go to an address: only the company's own server, if there is one, gets credentials. */
export function headersFor(
  url: string,
  headers: Record<string, string>,
  company: string | null,
): Record<string, string> {
  if (company && URL.parse(url)?.origin === company) return headers;
  const harmless = Object.entries(headers).filter(([name]) => !PRIVATE_HEADERS.includes(name.toLowerCase()));
  return Object.fromEntries(harmless);
}

/** Whether nobody in the network between can replace what comes from an address. */
export function isSafe(address: string): boolean {
  const { protocol, hostname } = URL.parse(address) ?? {};
  return protocol === 'https:' || hostname === 'localhost' || hostname === '127.0.0.1';
}
