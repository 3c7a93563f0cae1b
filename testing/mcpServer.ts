/*
 * Runs a Model Context Protocol server whose tools answer, hang, fail or crash on demand. The
 * module is both library and program: `stdioServer` gives the settings that start this same file
 * as a process, which then speaks over its standard streams, while importing it starts nothing.
 * `startMcpServer` offers the same tools over HTTP, where a map of sessions leads each request to
 * its transport. Every connection or session gets a `Server` of its own from `createTools`.
 */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import type { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

const EMPTY = { type: 'object' as const };
/**
 * Tools without a case in `createTools`, such as `nothing` or `loose`, are listed all the same and
 * answer with empty content.
 */
const TOOLS = [
  {
    name: 'greet',
    description: 'Greets somebody.',
    inputSchema: { type: 'object' as const, properties: { name: { type: 'string' } }, required: ['name'] },
  },
  { name: 'picture', inputSchema: EMPTY },
  { name: 'nothing', inputSchema: EMPTY },
  { name: 'hang', inputSchema: EMPTY },
  { name: 'fail', inputSchema: EMPTY },
  { name: 'refuse', inputSchema: EMPTY },
  { name: 'crash', inputSchema: EMPTY },
  { name: 'count', inputSchema: EMPTY },
  { name: 'document', inputSchema: EMPTY },
  { name: 'read_file', inputSchema: EMPTY },
  { name: 'dotted.name', inputSchema: EMPTY },
  // Not as the protocol demands, but as some servers do it.
  { name: 'loose' } as { name: string; inputSchema: typeof EMPTY },
];

/** A server with one tool for each kind of answer. */
function createTools(greeting: string): Server {
  // Counts for one `Server` only: a second `count` in the same session answers 2, while a new
  // session begins at 1 again. A client can thus be seen to keep or renew its connection.
  let calls = 0;
  const server = new Server({ name: 'test', version: '1' }, { capabilities: { tools: {} } });
  // A JSON list in the environment replaces what is listed, but not what is answered: calls still
  // go by name through the switch below.
  const { TOOLS: own } = process.env;
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: own ? JSON.parse(own) : TOOLS }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: args } }) => {
    const text = (said: string) => ({ type: 'text' as const, text: said });
    switch (name) {
      case 'greet':
        return { content: [text(`${greeting}, ${args?.name}!`)] };
      case 'picture':
        return { content: [text('A dot.'), { type: 'image', data: 'AA==', mimeType: 'image/png' }] };
      case 'hang':
        // Never settles, so the call ends only when the client gives up or the connection closes.
        return new Promise(() => {});
      case 'fail':
        // A thrown error reaches the client as an error of the protocol, whereas `refuse` gives an
        // ordinary result marked with `isError`.
        throw new Error('out of order');
      case 'refuse':
        return { content: [text('No such page')], isError: true };
      case 'crash':
        // Ends the whole process. Over HTTP that is the one that called `startMcpServer`.
        return process.exit(1);
      case 'count':
        return { content: [text(String(++calls))] };
      case 'document': {
        const uri = 'file:///report.txt';
        return {
          content: [
            { type: 'resource', resource: { uri, text: 'x'.repeat(5_000_000) } },
            { type: 'resource_link', uri, name: 'Report', description: 'of May' },
          ],
        };
      }
      default:
        return { content: [] };
    }
  });
  return server;
}

/** The settings of a server that is started for every connection and greets with its first argument. */
export function stdioServer(greeting = 'Hello') {
  // The path has to be that of this file, or the check below won't hold in the new process and no
  // server starts.
  const args = [join(import.meta.dirname, 'mcpServer.ts'), greeting];
  return { transport: 'stdio', command: process.execPath, args };
}

if (process.argv[1] === import.meta.filename) {
  // Standard output carries the protocol, so the client meets a line that isn't JSON before the
  // first message.
  console.log('Not a message of the protocol.');
  console.error('starting');
  await createTools(process.argv[2]!).connect(new StdioServerTransport());
}

/** A server on the network, for both of its transports: `/mcp` and the older `/sse`. */
export async function startMcpServer() {
  // The program above is started often, and knows no network.
  const { SSEServerTransport } = await import('@modelcontextprotocol/sdk/server/sse.js');
  const { StreamableHTTPServerTransport } = await import(
    '@modelcontextprotocol/sdk/server/streamableHttp.js'
  );
  const requests: IncomingMessage[] = [];
  const sessions = new Map<string, StreamableHTTPServerTransport | SSEServerTransport>();

  const server = createServer(async (req, res) => {
    // Noted before any routing, so requests that end in a 404 are counted too.
    requests.push(req);
    const { pathname, searchParams } = new URL(req.url!, 'http://mcp.test');
    // The older transport names its session in the query, the newer in a header. With neither,
    // this is the text `undefined`, which no session has as its id.
    const id = searchParams.get('sessionId') ?? String(req.headers['mcp-session-id']);
    const known = sessions.get(id);
    if (known instanceof SSEServerTransport) {
      // The reply to the message travels over the open `/sse` response, not over this one.
      await known.handlePostMessage(req, res);
    } else if (pathname === '/sse') {
      const transport = new SSEServerTransport('/message', res);
      sessions.set(transport.sessionId, transport);
      res.once('close', () => sessions.delete(transport.sessionId));
      await createTools('Hello').connect(transport);
    } else if (!known && req.headers['mcp-session-id']) {
      // Reached after `forgetSessions`, for example; 404 tells a client to begin a new session.
      res.writeHead(404).end('Session not found');
    } else {
      const transport = known ?? openSession();
      // Connected before the request is handled, as otherwise nobody would be there to take its
      // message.
      if (!known) await createTools('Hello').connect(transport);
      await transport.handleRequest(req, res);
    }
  });

  function openSession(): StreamableHTTPServerTransport {
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the client has initialized, so the transport enters the map here
      // and not when it is created.
      onsessioninitialized: id => void sessions.set(id, transport),
      onsessionclosed: id => void sessions.delete(id),
    });
    return transport;
  }

  server.listen(0, '127.0.0.1');
  // Listening is announced in a later tick, so a handler added after `listen` still hears it.
  await new Promise(resolve => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    /** How many sessions clients have left open. */
    sessions: () => sessions.size,
    /** As a server does that was started again. */
    forgetSessions: () => sessions.clear(),
    [Symbol.asyncDispose]: async () => {
      // Open event streams would keep `close` waiting, so they are cut first.
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
    },
  };
}
