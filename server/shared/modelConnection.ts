import type { Dispatcher } from 'undici';

/** These addresses are on this machine: no proxy of the environment can reach them. */
const THIS_MACHINE = /^(localhost|127\.\d+\.\d+\.\d+|\[::1\])$/;

/** A kept connection saves the next step of a turn a TLS handshake. */
const KEEP_IDLE_MS = 30_000;

/** The names of failures that callers tell apart. */
export type FaultName = 'APIConnectionError' | 'APIConnectionTimeoutError';

let client: Promise<Client> | null = null;

interface Client {
  request: typeof import('undici').request;
  direct: Dispatcher;
  /** Follows HTTP_PROXY, HTTPS_PROXY and NO_PROXY. */
  proxied: Dispatcher;
}

async function loadClient(): Promise<Client> {
  const { Agent, EnvHttpProxyAgent, request } = await import('undici');
  const options = { keepAliveTimeout: KEEP_IDLE_MS, allowH2: false };
  return { request, direct: new Agent(options), proxied: new EnvHttpProxyAgent(options) };
}

/** Sends JSON text and answers as soon as the head of the answer is there; only the signal limits the time. */
export async function postJson(
  url: URL,
  { headers, body, signal }: { headers: Record<string, string>; body: string; signal?: AbortSignal },
): Promise<Dispatcher.ResponseData> {
  client ??= loadClient();
  const { request, direct, proxied } = await client;
  return request(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body,
    signal,
    dispatcher: THIS_MACHINE.test(url.hostname) ? direct : proxied,
    headersTimeout: 0,
    // A model may think for many minutes without a word.
    bodyTimeout: 0,
  });
}

/** Says in one sentence why an endpoint could not be reached, or why its answer broke off. */
export function describeFault(error: unknown, host: string): string {
  const { code, message } = rootCause(error);
  switch (code) {
    case 'ECONNREFUSED':
      return `Connection error: ${host} refuses connections (${code})`;
    case 'ENOTFOUND':
    case 'EAI_AGAIN':
      return `Connection error: no address was found for ${host} (${code})`;
    case 'UND_ERR_CONNECT_TIMEOUT':
    case 'ETIMEDOUT':
      return `Connection error: ${host} can't be reached, the connection timed out (${code})`;
    case 'UND_ERR_SOCKET':
    case 'ECONNRESET':
      return `Connection error: the connection to ${host} broke off (${code})`;
    default:
      return `Connection error: ${host}: ${message}${code ? ` (${code})` : ''}`;
  }
}

/** A host with several addresses fails with one error for each of them. */
function rootCause(error: unknown): { code?: string; message: string } {
  if (error instanceof AggregateError && error.errors.length > 0) return rootCause(error.errors[0]);
  const { code, message, cause } = error as NodeJS.ErrnoException;
  return cause instanceof Error ? rootCause(cause) : { code, message };
}
