import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { McpError, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { describeFault } from '../../shared/modelConnection.ts';
import { augmentPath } from '../../shared/pathEnv.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { ForgottenConnection, ServerFault, TimeoutFault, within } from './faults.ts';
import { openStdio } from './stdioTransport.ts';

/** A launcher may have to install its server first. */
const START_TIMEOUT_MS = 5 * 60_000;
const CONNECT_TIMEOUT_MS = 10_000;
const FIRST_TRY_MS = 3000;
const PING_TIMEOUT_MS = 5000;
const FAREWELL_MS = 2000;
/** Characters of a server's own words that are told. */
const EXCERPT = 500;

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

export async function openConnection(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  return server.transport === 'stdio' ? callProgram(server, options) : callAddress(server, options);
}

async function callProgram(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  await augmentPath();
  const transport = openStdio(server);
  try {
    return await greet(transport, START_TIMEOUT_MS, options);
  } catch (error) {
    if (error instanceof TimeoutFault || (error as NodeJS.ErrnoException).code === 'ENOENT') throw error;
    // A program that has ended says why; the protocol only knows that it is gone.
    await transport.close();
    const reason = (await transport.describeEnd()).slice(-EXCERPT);
    throw reason ? new ServerFault(reason, { cause: error }) : error;
  }
}

async function callAddress(server: McpServerEntry, options: ConnectOptions): Promise<Connection> {
  const { url = '', headers } = server;
  const address = new URL(url);
  const requests = { requestInit: { headers } };
  const tryOlder = () => greet(new SSEClientTransport(address, requests), CONNECT_TIMEOUT_MS, options);
  const tryNewer = async () => {
    // An older server may take the newer greeting for a listener, and say nothing.
    const patience = server.transport === 'http' ? CONNECT_TIMEOUT_MS : FIRST_TRY_MS;
    try {
      return await greet(new StreamableHTTPClientTransport(address, requests), patience, options);
    } catch (error) {
      if (!maySpeakOlder(error, server)) throw error;
      const connection = await tryOlder();
      olderServers.add(url);
      return connection;
    }
  };
  try {
    return await (olderServers.has(url) ? tryOlder() : tryNewer());
  } catch (error) {
    olderServers.delete(url);
    const { cause, message } = error as Error;
    if (error instanceof ServerFault) throw error;
    if (cause instanceof Error) throw new ServerFault(describeFault(error, address.host));
    throw new ServerFault(message.slice(0, EXCERPT), { cause: error });
  }
}

/** The addresses that have turned out to know only the older form of the protocol. */
const olderServers = new Set<string>();

function maySpeakOlder(error: unknown, { transport }: McpServerEntry): boolean {
  if (error instanceof TimeoutFault) return transport !== 'http';
  return error instanceof StreamableHTTPError && [400, 404, 405, 406, 415].includes(error.code ?? 0);
}

async function greet(
  transport: Transport,
  timeoutMs: number,
  { signal, onToolsChanged }: ConnectOptions,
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
        throw new Fault((error as Error).message, { cause: error });
      }
    },
  };
}

/** A broken stream may be one that nobody needs, or mean that the server has forgotten this connection. */
function watch(client: Client, transport: Transport): void {
  let isAsking = false;
  client.onerror = async () => {
    if (isAsking || !client.transport) return;
    if (transport instanceof SSEClientTransport) return void client.close();
    isAsking = true;
    await client.ping({ timeout: PING_TIMEOUT_MS }).catch(() => client.close());
    isAsking = false;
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
