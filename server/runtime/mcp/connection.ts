import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { describeFault } from '../../shared/modelConnection.ts';
import { augmentPath } from '../../shared/pathEnv.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { openStdio } from './stdioTransport.ts';
import { within } from './within.ts';

const CONNECT_TIMEOUT_MS = 10_000;
const FAREWELL_MS = 2000;

/** Sends one request. The result is not checked: many servers leave out what the protocol demands. */
type Ask = (method: string, params?: object, options?: RequestOptions) => Promise<Record<string, unknown>>;

/** Connects to a server for one piece of work, and says good-bye without keeping the caller waiting. */
export async function withServer<Result>(
  server: McpServerEntry,
  work: (ask: Ask) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  await augmentPath();
  const client = new Client({ name: 'vantrel-runtime', version: '1.0.0' }, { capabilities: {} });
  const transport = openTransport(server);
  try {
    await within(client.connect(transport), CONNECT_TIMEOUT_MS, 'connect timeout', signal);
    return await work((method, params, options) =>
      client.request({ method, params: { ...params } }, ResultSchema, options),
    );
  } catch (error) {
    const isNetworkFault = server.url && (error as Error).cause instanceof Error;
    throw isNetworkFault ? new Error(describeFault(error, new URL(server.url!).host)) : error;
  } finally {
    void leave(client, transport);
  }
}

function openTransport(server: McpServerEntry): Transport {
  if (server.transport === 'stdio') return openStdio(server);
  const options = { requestInit: { headers: server.headers } };
  const url = new URL(server.url ?? '');
  if (server.transport === 'http') return new StreamableHTTPClientTransport(url, options);
  return new SSEClientTransport(url, options);
}

async function leave(client: Client, transport: Transport): Promise<void> {
  try {
    // Every call has a session of its own, which the server would keep.
    if (transport instanceof StreamableHTTPClientTransport) {
      await within(transport.terminateSession(), FAREWELL_MS, 'no answer');
    }
  } catch {
    // Servers need not know how to end a session.
  }
  await client.close().catch(() => {});
}
