import type { IncomingMessage } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip } from 'node:zlib';
import { withoutCredentials } from './credentials.ts';
import { OutsideFault } from './faults.ts';
import { type RequestOptions, sendRequest } from './request.ts';

const REDIRECTS = [301, 302, 303, 307, 308];

export interface OutsideInit extends RequestInit {
  /** Ends the exchange when nothing has come or gone for so long, however long the whole takes. */
  silenceMs?: number;
  maxRedirects?: number;
  /** For secrets in the address, the body or headers of any name: a redirect to another host fails. */
  staysOnHost?: boolean;
}

/** Tests hand in another one. */
export type Fetch = (url: string | URL, init?: OutsideInit) => Promise<Response>;

/**
 * `fetch` for whatever may leave this computer: by the proxy of the environment, and without credentials once a
 * redirect has led elsewhere. To upload a file, send `await openAsBlob(path)` as the body.
 */
export const fetchOutside: Fetch = async (input, init = {}) => {
  const { redirect = 'follow', maxRedirects = 5, silenceMs, signal, staysOnHost } = init;
  const headers = new Headers(init.headers);
  const request = {
    method: (init.method ?? 'GET').toUpperCase(),
    headers,
    body: await encode(init.body, headers),
  };
  if (!headers.has('accept-encoding')) headers.set('accept-encoding', 'gzip, br');

  let url = new URL(input);
  for (let followed = 0; ; followed++) {
    if (!/^https?:$/.test(url.protocol))
      throw new OutsideFault('NOT_THE_WEB', `${url.protocol} is no web address`);
    const { method, body } = request;
    const answer = await sendRequest(url, {
      method,
      headers: Object.fromEntries(request.headers),
      body,
      signal: signal ?? undefined,
      silenceMs,
    });
    const {
      statusCode: status = 0,
      headers: { location },
    } = answer;
    if (redirect === 'manual' || !REDIRECTS.includes(status)) return toResponse(answer, url, method);

    answer.destroy();
    if (redirect === 'error' || followed === maxRedirects) {
      throw new OutsideFault('TOO_MANY_REDIRECTS', 'too many redirects');
    }
    if (!location) throw new OutsideFault('REDIRECT_TO_NOWHERE', 'redirected without saying where');
    const next = new URL(location, url);
    if (staysOnHost && !isSameHost(url, next)) {
      throw new OutsideFault('REDIRECT_ELSEWHERE', `redirected to ${next.host}, which doesn't get the key`);
    }
    if (!staysOnHost && next.origin !== url.origin) request.headers = withoutCredentials(request.headers);
    if (status === 303 || (status < 303 && method === 'POST')) {
      request.method = 'GET';
      request.body = undefined;
      for (const name of ['content-length', 'content-type']) request.headers.delete(name);
    }
    url = next;
  }
};

const isSameHost = (first: URL, next: URL) =>
  next.host === first.host && !(first.protocol === 'https:' && next.protocol === 'http:');

/** The body in a form that can be sent again; a file is read only then. */
async function encode(body: RequestInit['body'], headers: Headers): Promise<RequestOptions['body']> {
  if (body === undefined || body === null) return undefined;
  const encoded = new Response(body);
  const type = encoded.headers.get('content-type');
  if (type && !headers.has('content-type')) headers.set('content-type', type);
  return body instanceof Blob ? body : encoded.bytes();
}

function toResponse(answer: IncomingMessage, url: URL, method: string): Response {
  const { statusCode: status = 0, statusMessage: statusText, rawHeaders } = answer;
  const headers = new Headers();
  for (let index = 0; index < rawHeaders.length; index += 2) {
    headers.append(rawHeaders[index]!, rawHeaders[index + 1]!);
  }
  const isEmpty = method === 'HEAD' || [204, 205, 304].includes(status);
  if (isEmpty) answer.resume();
  const body = isEmpty ? null : (Readable.toWeb(decode(answer, headers)) as ReadableStream);
  return Object.defineProperty(new Response(body, { status, statusText, headers }), 'url', {
    value: url.href,
  });
}

function decode(answer: IncomingMessage, headers: Headers): Readable {
  const encoding = headers.get('content-encoding');
  const decoder = encoding === 'gzip' ? createGunzip() : encoding === 'br' ? createBrotliDecompress() : null;
  if (!decoder) return answer;
  // They tell of what was sent, not of what is read here.
  for (const name of ['content-encoding', 'content-length']) headers.delete(name);
  return pipeline(answer, decoder, () => {});
}
