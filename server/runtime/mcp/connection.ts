import { setTimeout as sleep } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { McpError, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { isNoSuchFile } from '../../shared/isNoSuchFile.ts';
import { TOOL_SERVER_HEADER } from '../../shared/loopback.ts';
import { describeFault, type Fetch, fetchOutside } from '../../shared/outside/index.ts';
import { augmentPath } from '../../shared/programs/pathEnv.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { EXCERPT, ForgottenConnection, ServerFault, safeWords, TimeoutFault, within } from './faults.ts';
import { openStdio } from './stdioTransport.ts';

/** A launcher may have to install its server first. */
const START_TIMEOUT_MS = 5 * 60_000;
const CONNECT_TIMEOUT_MS = 10_000;
/** How long the newer form of the protocol is tried alone. */
const PATIENCE_MS = 3000;
const PING_TIMEOUT_MS = 5000;
const FAREWELL_MS = 2000;

export interface AskOptions {
  signal?: AbortSignal;
  timeoutMs: number;
}

/** An open connection to a server. */
export interface Connection {
  /** Sends one request. The result is not checked: many servers leave out what the protocol demands. */
  ask: (method: string, params: object, options: AskOptions) => Promise<Record<string, unknown>>;
  /** Settles when the connection has ended, in whatever way. */
  ended: Promise<void>;
  close: () => Promise<void>;
}

interface ConnectOptions {
  /** Breaks off the start, and ends the connection. */
  signal: AbortSignal;
  onToolsChanged: () => void;
}

/** Says why a request failed that the server didn't answer, and whose connection may have ended with it. */
type Explain = (error: Error, hasEnded: boolean) => string | Promise<string>;

export async function openConnection(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  return server.transport === 'stdio' ? callProgram(server, options) : callAddress(server, options);
}

async function callProgram(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  await augmentPath();
  const transport = openStdio(server);
  try {
    return await greet(transport, START_TIMEOUT_MS, options, (error, hasEnded) =>
      hasEnded ? transport.describeEnd() : error.message,
    );
  } catch (error) {
    if (error instanceof TimeoutFault || isNoSuchFile(error)) throw error;
    // A program that has ended says why; the protocol only knows that it is gone.
    await transport.close();
    const reason = await transport.describeEnd();
    throw reason ? new ServerFault(reason, { cause: error }) : error;
  }
}

async function callAddress(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  const { url = '', headers } = server;
  const address = new URL(url);
  const requests = { requestInit: { headers }, fetch: callServer };
  const explain: Explain = (error, hasEnded) => {
    const fault = hasEnded ? Object.assign(new Error(), { code: 'ECONNRESET' }) : error;
    return isNetworkFault(fault) ? describeFault(fault, address.host) : error.message;
  };
  const open = (transport: Transport) => greet(transport, CONNECT_TIMEOUT_MS, options, explain);
  const newer = open(new StreamableHTTPClientTransport(address, requests));
  try {
    if (!(await maySpeakOlder(newer))) return await newer;
    const older = open(new SSEClientTransport(address, requests));
    return await firstOf([newer, older]);
  } catch (error) {
    if (error instanceof ServerFault) throw error;
    if (isNetworkFault(error)) throw new ServerFault(describeFault(error, address.host));
    throw new ServerFault(safeWords((error as Error).message, server).slice(0, EXCERPT), { cause: error });
  }
}

/**
 * No address leads to the workbench itself, where a call counts as the user's. A name may lead elsewhere tomorrow, and a
 * proxy finds its own way: so the call is marked, and the backend refuses it.
 */
const callServer: Fetch = (url, init) => {
  const headers = new Headers(init?.headers);
  // It can name others that a proxy is to take out.
  headers.delete('connection');
  headers.set(TOOL_SERVER_HEADER, '1');
  return fetchOutside(url, { ...init, headers });
};

/** The protocol's own errors have numbers. */
const isNetworkFault = (error: unknown) => typeof (error as NodeJS.ErrnoException).code === 'string';

/** An older server refuses the newer greeting, or takes it for a listener and says nothing. */
function maySpeakOlder(newer: Promise<Connection>): Promise<boolean> {
  const refused = newer.then(
    () => false,
    error => error instanceof StreamableHTTPError && [400, 404, 405, 406, 415].includes(error.code ?? 0),
  );
  return Promise.race([refused, sleep(PATIENCE_MS, true, { ref: false })]);
}

/** The connection that stands first; the last attempt tells why none does. */
async function firstOf(attempts: Promise<Connection>[]): Promise<Connection> {
  const first = await Promise.any(attempts).catch(({ errors }: AggregateError) => {
    throw errors.at(-1);
  });
  for (const attempt of attempts) {
    attempt.then(other => (other === first ? null : other.close())).catch(() => {});
  }
  return first;
}

async function greet(
  transport: Transport,
  timeoutMs: number,
  { signal, onToolsChanged }: ConnectOptions,
  explain: Explain,
): Promise<Connection> {
  const client = new Client(
    { name: 'vantrel-runtime', version: '1.0.0' },
    { capabilities: {}, listChanged: { tools: { autoRefresh: false, onChanged: onToolsChanged } } },
  );
  const ended = Promise.withResolvers<void>();
  let hasEnded = false;
  client.onclose = () => {
    hasEnded = true;
    ended.resolve();
  };
  const close = () => leave(client, transport);
  signal.addEventListener('abort', close, { once: true });
  void ended.promise.then(() => signal.removeEventListener('abort', close));
  try {
    const greeting = client.connect(transport, { timeout: timeoutMs + 1000 });
    await within(greeting, timeoutMs, 'connect timeout', signal);
  } catch (error) {
    void close();
    throw error;
  }
  watch(client, transport);

  return {
    ended: ended.promise,
    close,
    async ask(method, params, { signal: cancelled, timeoutMs: limit }) {
      try {
        // The protocol's own limit comes later, so that the sentence of the caller is the one that is read.
        const options = { signal: cancelled, timeout: limit + 1000 };
        return await client.request({ method, params: { ...params } }, ResultSchema, options);
      } catch (error) {
        if (error instanceof McpError && !hasEnded) throw error;
        const isForgotten = error instanceof StreamableHTTPError && [400, 404].includes(error.code ?? 0);
        const Fault = isForgotten ? ForgottenConnection : ServerFault;
        throw new Fault(await explain(error as Error, hasEnded), { cause: error });
      }
    },
  };
}

/**
 * Ends the connection to a server that is gone or has forgotten it. Only what happens to its streams can say so: the
 * protocol itself also complains about answers to calls that were cancelled. Of a program, its end is known.
 */
function watch(client: Client, transport: Transport): void {
  if (transport instanceof SSEClientTransport) {
    follow(transport, error => error instanceof SseError && client.close());
  }
  if (!(transport instanceof StreamableHTTPClientTransport)) return;
  let isAsking = false;
  follow(transport, async () => {
    // The stream may be one that nobody needs.
    if (isAsking || !client.transport) return;
    isAsking = true;
    await client.ping({ timeout: PING_TIMEOUT_MS }).catch(error => {
      // It has much to do, or doesn't know what a ping is.
      if (!(error instanceof McpError)) return client.close();
    });
    isAsking = false;
  });
}

function follow(transport: Transport, onError: (error: Error) => unknown): void {
  const { onerror } = transport;
  transport.onerror = error => {
    onerror?.(error);
    onError(error);
  };
}

async function leave(client: Client, transport: Transport): Promise<void> {
  try {
    // The server would keep the session.
    if (transport instanceof StreamableHTTPClientTransport) {
      await within(transport.terminateSession(), FAREWELL_MS, 'no answer');
    }
  } catch {
    // Servers need not know how to end a session.
  }
  await client.close().catch(() => {});
}
