import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { isRecord } from '../../shared/isRecord.ts';
import { Refusal } from '../../shared/refusal.ts';
import { endOnSilence } from './silence.ts';

const REDIRECTS = [301, 302, 303, 307, 308];
const SILENCE_LIMIT_MS = 60_000;

/** What proves who asks. Another origin than the one it was meant for never gets it. */
const CREDENTIALS = [
  'authorization',
  'proxy-authorization',
  'cookie',
  'x-api-key',
  'x-admin-token',
  'x-member-token',
  'x-device-token',
];

type HeaderValues = NonNullable<RequestInit['headers']>;
type RequestOptions = Pick<RequestInit, 'method' | 'headers' | 'body' | 'signal'>;

export function withoutCredentials(headers: HeaderValues): Headers {
  const kept = new Headers(headers);
  for (const name of CREDENTIALS) kept.delete(name);
  return kept;
}

/** Like `fetch`, but credentials stay at home when a redirect leads elsewhere, also if a later one leads back. */
export async function fetchFollowingRedirects(
  input: string | URL,
  { method = 'GET', headers, body, signal }: RequestOptions = {},
  maxRedirects = 5,
): Promise<Response> {
  let url = new URL(input);
  let request: RequestOptions & { headers: Headers } = { method, headers: new Headers(headers), body };
  for (let followed = 0; ; followed++) {
    if (!['http:', 'https:'].includes(url.protocol)) throw new Refusal(502, '下载地址协议不受支持');
    const response = await fetch(url, { ...request, signal, redirect: 'manual' });
    if (!REDIRECTS.includes(response.status)) return response;
    await response.body?.cancel();
    if (followed === maxRedirects) throw new Refusal(502, '下载重定向次数过多');
    const location = response.headers.get('location');
    if (!location) throw new Refusal(502, '下载重定向缺少目标地址');

    const next = new URL(location, url);
    if (next.origin !== url.origin) request.headers = withoutCredentials(request.headers);
    if (isAskedAnew(response.status, request.method)) request = asPlainGet(request.headers);
    url = next;
  }
}

function isAskedAnew(status: number, method = 'GET'): boolean {
  return status === 303 || (status < 303 && method.toUpperCase() === 'POST');
}

function asPlainGet(headers: Headers) {
  headers.delete('content-length');
  headers.delete('content-type');
  return { method: 'GET', headers };
}

/**
 * Downloads a file from the company server, or from the storage that its answer names. It may take as long as it
 * takes, but one that stalls ends. What didn't arrive whole isn't kept.
 */
export async function downloadToFile(
  input: string | URL,
  headers: HeaderValues,
  destFile: string,
  { direct = true, silenceLimitMs = SILENCE_LIMIT_MS } = {},
): Promise<void> {
  const url = new URL(input);
  if (direct) url.searchParams.set('direct', '1');
  using silence = endOnSilence(silenceLimitMs, '下载中断：服务器长时间没有响应');
  const { signal } = silence;

  let response = await fetchFollowingRedirects(url, { headers, signal });
  if (response.ok && isJson(response)) {
    const storage = storageAddress(await response.json().catch(() => signal.throwIfAborted()));
    if (!storage) throw downloadFailure(response.status);
    response = await fetchFollowingRedirects(storage, { signal });
  }
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw downloadFailure(response.status);
  }
  try {
    await pipeline(silence.hear(response.body), createWriteStream(destFile, { mode: 0o600 }));
  } catch (error) {
    await rm(destFile, { force: true }).catch(() => {});
    throw error;
  }
}

const isJson = (response: Response) =>
  (response.headers.get('content-type') ?? '').toLowerCase().includes('application/json');

function storageAddress(answer: unknown): string | null {
  return isRecord(answer) && answer.success === true && typeof answer.url === 'string' ? answer.url : null;
}

const downloadFailure = (status: number) =>
  new Refusal(status === 404 ? 404 : 502, `下载失败（HTTP ${status}）`);
