import { t } from '../../i18n/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import { describeFault, OutsideFault, readBytes } from '../../shared/outside/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { RUN_FAULTS } from '../../shared/rules/messages/runFaults.ts';
import { CLIENT_VERSION, fetchFollowingRedirects } from '../company/index.ts';
import { learnTime } from './companyTime.ts';
import type { Identity } from './identity.ts';

const SILENCE_LIMIT_MS = 15_000;
/** The server may have to fetch a file from elsewhere first. */
const DOWNLOAD_SILENCE_LIMIT_MS = 60_000;
/** Far more than the state of a business, or a shared file. */
const MAX_BYTES = 256 * 1024 * 1024;

/** The company's server has answered, and not with what was asked for. */
export class CompanyRefusal extends Refusal {
  override name = 'CompanyRefusal';
  /** Whether the server itself speaks: a proxy has a page of its own for many a status. */
  readonly isCompanys: boolean;

  constructor(status: number, { message, code }: Record<string, unknown>, isCompanys: boolean) {
    super(status, String(message || `HTTP ${status}`), { code: String(code || 'REMOTE_REQUEST_FAILED') });
    this.isCompanys = isCompanys;
  }
}

interface RequestOptions {
  headers?: Record<string, string>;
  /** Lets the server answer with a link to a file instead. */
  direct?: boolean;
}

/** One exchange with the company's server about shared businesses, whose answer is JSON. */
export async function askCompany<Answer>(
  identity: Identity | null,
  method: 'GET' | 'POST',
  route: string,
  body?: object | Buffer,
  options: RequestOptions = {},
): Promise<Answer> {
  const response = await send(identity, method, route, body, options, 'application/json');
  return (await readAnswer(response)) as Answer;
}

export interface Download {
  content: Buffer;
  /** What the server says of it. */
  sha256: string | null;
}

/** Fetches a file, from the server itself or from where its answer says. */
export async function downloadFromCompany(
  identity: Identity | null,
  route: string,
  options: RequestOptions = {},
): Promise<Download> {
  let response = await send(identity, 'GET', route, undefined, options, 'application/octet-stream');
  if (response.ok && response.headers.get('content-type')?.includes('application/json')) {
    const { success, url } = await readAnswer(response);
    if (success !== true || typeof url !== 'string') throw new Error(t('twins.noFile'));
    response = await reach(url, { silenceMs: DOWNLOAD_SILENCE_LIMIT_MS });
  }
  if (!response.ok) return readAnswer(response) as never;
  return {
    content: await readBytes(response, MAX_BYTES),
    sha256: response.headers.get('x-artifact-sha256'),
  };
}

async function send(
  identity: Identity | null,
  method: string,
  route: string,
  body: object | Buffer | undefined,
  { headers, direct }: RequestOptions,
  accept: string,
): Promise<Response> {
  if (!identity?.serverUrl) throw new Error(t('twins.notConfigured'));
  const isFile = Buffer.isBuffer(body);
  const response = await reach(
    `${identity.serverUrl}${route}${direct ? `${route.includes('?') ? '&' : '?'}direct=1` : ''}`,
    {
      method,
      headers: {
        Accept: accept,
        'x-member-id': identity.memberId,
        'x-instance-id': identity.instanceId,
        'x-client-version': CLIENT_VERSION,
        ...headers,
        ...(identity.deviceToken && { 'x-device-token': identity.deviceToken }),
        ...(body && { 'Content-Type': isFile ? 'application/octet-stream' : 'application/json' }),
      },
      body: isFile ? new Uint8Array(body) : body && JSON.stringify(body),
      silenceMs: accept === 'application/json' ? SILENCE_LIMIT_MS : DOWNLOAD_SILENCE_LIMIT_MS,
    },
  );
  learnTime(response);
  return response;
}

async function reach(url: string, init: Parameters<typeof fetchFollowingRedirects>[1]): Promise<Response> {
  try {
    return await fetchFollowingRedirects(url, init);
  } catch (error) {
    if (error instanceof Refusal || error instanceof OutsideFault) throw error;
    throw new Error(describeFault(error, new URL(url).host), { cause: error });
  }
}

let hasExpired = false;

/** Whether the company no longer takes this device for the member's, as its last answer said. */
export const isLoginExpired = (): boolean => hasExpired;

export const loginExpired = (): Refusal =>
  new Refusal(400, RUN_FAULTS.loginExpired, { code: 'COMPANY_LOGIN_EXPIRED' });

/** What isn't the company's JSON, such as the page on which a hotel asks its guests to log in, is no answer. */
async function readAnswer(response: Response): Promise<Record<string, unknown>> {
  const { status, ok } = response;
  const text = (await readBytes(response, MAX_BYTES)).toString();
  const answer = parse(text);
  const isCompanys = answer !== null || !text.trim();
  if (isCompanys) hasExpired = status === 401;
  if (!ok || answer?.success === false) throw new CompanyRefusal(status, answer ?? {}, isCompanys);
  if (!answer) throw new Error(t('twins.noAnswer'));
  return answer;
}

function parse(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
