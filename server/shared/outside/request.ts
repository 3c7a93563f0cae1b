import { request as httpRequest, type IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { OutsideFault } from './faults.ts';
import { roadTo } from './roads.ts';

const CONNECT_LIMIT_MS = 20_000;

export interface ModelRequest {
  headers: Record<string, string>;
  /** JSON text. */
  body: string | Blob;
  signal?: AbortSignal;
}

export interface RequestOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array | Blob;
  signal?: AbortSignal;
  /** Ends the exchange when nothing has come or gone for so long, however long the whole takes. */
  silenceMs?: number;
  /** Whether it does no harm if the request arrives twice. */
  isRepeatable?: boolean;
}

/**
 * Sends a request to a model, and answers as soon as the head of the answer is there. Only the signal limits the time:
 * a model may think for many minutes without a word.
 */
export function postToModel(url: URL, { headers, ...options }: ModelRequest): Promise<IncomingMessage> {
  return sendRequest(url, {
    ...options,
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    isRepeatable: true,
  });
}

/** One request, without redirects. */
export async function sendRequest(url: URL, options: RequestOptions): Promise<IncomingMessage> {
  const { method = 'GET', headers, body, signal, silenceMs } = options;
  const { isRepeatable = /^(GET|HEAD|PUT|DELETE)$/.test(method) } = options;
  const agent = await roadTo(url, isRepeatable);
  const request = url.protocol === 'https:' ? (await import('node:https')).request : httpRequest;
  signal?.throwIfAborted();

  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  const sent = request(url, { method, headers, agent, timeout: silenceMs ?? CONNECT_LIMIT_MS });
  let answer: IncomingMessage | undefined;
  const end = (reason: Error) => (answer ?? sent).destroy(reason);
  const abort = () => end(signal!.reason);
  signal?.addEventListener('abort', abort, { once: true });
  sent.on('close', () => signal?.removeEventListener('abort', abort));
  sent.on('response', arrived => {
    answer = arrived;
    resolve(arrived);
  });
  sent.on('timeout', () => {
    if (sent.socket?.connecting) {
      end(Object.assign(new Error('The connection timed out'), { code: 'ETIMEDOUT' }));
    } else if (silenceMs) {
      end(new OutsideFault('SILENT', `${url.host} was silent for ${silenceMs / 1000} seconds`));
    }
  });
  sent.on('error', (error: NodeJS.ErrnoException) => {
    // Some servers close an idle connection without a word, just when it is used again.
    const wasClosed = sent.reusedSocket && !answer && /ECONNRESET|EPIPE/.test(error.code ?? '');
    if (wasClosed && isRepeatable) sendRequest(url, options).then(resolve, reject);
    else reject(error);
  });
  if (body instanceof Blob) {
    sent.setHeader('Content-Length', body.size);
    // How it failed is told by the request itself.
    pipeline(Readable.fromWeb(body.stream()), sent).catch(() => {});
  } else {
    sent.end(body);
  }
  return promise;
}
