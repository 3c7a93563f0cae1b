import { describeFault, fetchOutside, OutsideFault, readBytes } from '../../../shared/outside/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { loadCompanyServerConfig } from '../../../storage/settings/index.ts';
import {
  CLIENT_PLATFORM,
  CLIENT_VERSION,
  type CompanyCredentials,
  getRequestAuth,
} from '../companyServer.ts';

const SILENCE_LIMIT_MS = 15_000;
/** A document comes with all its pictures in one answer. */
const MAX_BYTES = 128 * 1024 ** 2;

export interface RelayAnswer {
  status: number;
  /** What is no JSON is its member `raw`. */
  body: unknown;
}

export function requireCredentials(status = 502): CompanyCredentials {
  const credentials = getRequestAuth(loadCompanyServerConfig());
  if (credentials) return credentials;
  throw new Refusal(status, 'The company server is not configured', {
    code: 'company_server_not_configured',
  });
}

/** Asks the company's server in the name of this workbench. Whatever it answers is an answer. */
export async function proxyToCompanyServer(
  path: string,
  method: 'GET' | 'POST' = 'GET',
  body?: object,
): Promise<RelayAnswer> {
  const { serverUrl, headers } = requireCredentials();
  const url = new URL(serverUrl + path);
  try {
    const response = await fetchOutside(url, {
      method,
      headers: {
        ...headers,
        'Content-Type': 'application/json',
        Accept: 'application/json',
        'x-client-version': CLIENT_VERSION,
        'x-client-platform': CLIENT_PLATFORM,
      },
      body: body && JSON.stringify(body),
      redirect: 'manual',
      silenceMs: SILENCE_LIMIT_MS,
    });
    return { status: response.status, body: parse((await readBytes(response, MAX_BYTES)).toString()) };
  } catch (error) {
    throw new Refusal(502, isTimeout(error) ? 'Timeout' : describeFault(error, url.host), {
      code: 'company_server_unreachable',
      cause: error,
    });
  }
}

const isTimeout = (error: unknown): boolean =>
  (error instanceof OutsideFault && error.code === 'SILENT') ||
  (error as { code?: unknown }).code === 'ETIMEDOUT';

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return { raw: text };
  }
}

/** The path of a template, whose id is one segment of it whatever it holds. */
export function templatePath(id: string, more = ''): string {
  // Addresses take these for other folders, however they are written.
  if (['.', '..'].includes(id)) throw new Refusal(400, 'Invalid template ID');
  return `/api/templates/${encodeURIComponent(id)}${more}`;
}
