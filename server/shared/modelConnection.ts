import { Agent, type AgentOptions, request as httpRequest, type IncomingMessage } from 'node:http';

const { env } = process;

const options: AgentOptions = {
  keepAlive: true,
  // Limits the wait for a connection, and how long an idle one is kept for the next step of a turn.
  timeout: 20_000,
  // HTTP_PROXY, HTTPS_PROXY and NO_PROXY decide the road, but no proxy can reach this machine for us.
  proxyEnv: { ...env, no_proxy: [env.no_proxy ?? env.NO_PROXY, 'localhost', '127.0.0.1', '::1'].join() },
};

interface Road {
  request: typeof httpRequest;
  agent: Agent;
}
const plain: Road = { request: httpRequest, agent: new Agent(options) };
let secure: Promise<Road> | undefined;

async function loadSecure(): Promise<Road> {
  const { Agent, request } = await import('node:https');
  return { request, agent: new Agent(options) };
}

interface PostOptions {
  headers: Record<string, string>;
  /** JSON text. */
  body: string;
  signal?: AbortSignal;
}

/**
 * Sends a request and answers as soon as the head of the answer is there. Only the signal limits the time: a
 * model may think for many minutes without a word.
 */
export async function postJson(url: URL, options: PostOptions): Promise<IncomingMessage> {
  const { headers, body, signal } = options;
  if (url.protocol === 'https:') secure ??= loadSecure();
  const { request, agent } = url.protocol === 'https:' ? await secure! : plain;
  return new Promise((resolve, reject) => {
    const sent = request(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      agent,
      signal,
    });
    let isAnswered = false;
    sent.on('response', answer => {
      isAnswered = true;
      resolve(answer);
    });
    sent.on('error', (error: NodeJS.ErrnoException) => {
      // Some servers close an idle connection without a word, just when it is used again.
      const wasClosed = sent.reusedSocket && !isAnswered && /ECONNRESET|EPIPE/.test(error.code ?? '');
      if (wasClosed) postJson(url, options).then(resolve, reject);
      else reject(error);
    });
    sent.on('timeout', () => {
      if (!sent.socket?.connecting) return;
      sent.destroy(Object.assign(new Error('The connection timed out'), { code: 'ETIMEDOUT' }));
    });
    sent.end(body);
  });
}

/** No answer is as large, nor a piece of a streamed one. Some endpoints never end theirs. */
export const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

export const TOO_LARGE = `The endpoint sent more than ${MAX_ANSWER_BYTES / 1024 / 1024} MB in one piece, which is no model’s answer`;

/** An answer that doesn't stream; of one that is too large the beginning. */
export async function readAnswer(answer: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of answer) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MAX_ANSWER_BYTES) break;
  }
  return Buffer.concat(chunks).toString();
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
    case 'ETIMEDOUT':
      return `Connection error: ${host} can't be reached, the connection timed out (${code})`;
    case 'ECONNRESET':
      return `Connection error: the connection to ${host} broke off (${code})`;
    default:
      return `Connection error: ${host}: ${message}${code ? ` (${code})` : ''}`;
  }
}

/** A host with several addresses fails with one error for each of them, and `fetch` wraps every failure. */
function rootCause(error: unknown): { code?: string; message: string } {
  if (error instanceof AggregateError && error.errors.length > 0) return rootCause(error.errors[0]);
  const { cause } = error as Error;
  return cause instanceof Error ? rootCause(cause) : (error as NodeJS.ErrnoException);
}
