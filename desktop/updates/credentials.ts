import type { CompanyCredentials } from '../../server/services/company/companyServer.ts';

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

/** With what the company's server knows who asks for an update. */
export const credentialHeaders = ({ body, instanceId }: CompanyCredentials): Record<string, string> => ({
  'x-device-token': body.device_token,
  'x-member-id': body.member_id,
  'x-instance-id': instanceId,
});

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
