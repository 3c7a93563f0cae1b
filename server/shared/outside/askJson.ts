import { readJson } from './body.ts';
import { type Fetch, fetchOutside, type OutsideInit } from './fetchOutside.ts';

export interface JsonInit extends Omit<OutsideInit, 'body'> {
  /** What is sent; the method is then POST if none is named. */
  json?: unknown;
  maxBytes?: number;
  fetch?: Fetch;
}

export interface JsonAnswer {
  status: number;
  /** Whether the status tells of success. */
  ok: boolean;
  headers: Headers;
  /** Undefined if the answer isn't JSON. */
  body: unknown;
}

/** Sends JSON, or only asks, and reads the whole answer. No status is a failure by itself. */
export async function askJson(url: string | URL, options: JsonInit = {}): Promise<JsonAnswer> {
  const { json, maxBytes, fetch = fetchOutside, ...init } = options;
  const headers = new Headers(init.headers);
  if (!headers.has('accept')) headers.set('accept', 'application/json');
  if (json !== undefined) headers.set('content-type', 'application/json');
  const response = await fetch(url, {
    ...init,
    method: init.method ?? (json === undefined ? 'GET' : 'POST'),
    headers,
    body: json === undefined ? undefined : JSON.stringify(json),
  });
  const { status, ok, headers: told } = response;
  return { status, ok, headers: told, body: await readJson(response, maxBytes) };
}
