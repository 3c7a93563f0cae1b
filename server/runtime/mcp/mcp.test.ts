/*
 * Drives the way from saved server settings to a tool call, against real child processes and local
 * HTTP servers. A test saves entries, and `offer` discovers their tools, waits until no server is
 * starting, discovers again and registers the result in a runtime context, through which
 * `callTool` then reaches the server. Connections, server states and saved settings outlast a
 * single test, which is why the entries get fresh ids and the log is emptied in between. Tests
 * about waiting fake just the clock they need, because processes and sockets go on in real time.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { agentTools, callTool } from '../../../testing/agentTools.ts';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { startMcpServer, stdioServer } from '../../../testing/mcpServer.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import { unixTest } from '../../../testing/unixTest.ts';
import { createMcpServer, updateMcpServer } from '../../services/settings/index.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { saveRuntime } from '../../storage/settings/index.ts';
import { createRuntime } from '../session/runtimeContext.ts';
import {
  closeMcpServers,
  discoverMcpTools,
  invalidateCache,
  mcpServerStates,
  offerMcpTools,
  registerMcpTools,
} from './index.ts';

const logged: string[] = [];
// Set once for the whole file, so that lines which a server prints late are caught too. `void`
// keeps the new length of the array from becoming the result of the console call.
for (const name of ['log', 'warn'] as const) {
  vi.spyOn(console, name).mockImplementation((...words) => void logged.push(words.join(' ')));
}
let count = 0;
/** Every server has an id of its own, as a failure is remembered by it. */
const entry = (settings: Partial<McpServerEntry>): McpServerEntry => {
  // The first entry is `server-1`, also by name, so messages can be searched for `server.name`.
  // Settings given by the test come last and win.
  const id = `server-${++count}`;
  return { id, name: id, ...settings };
};
const configure = (...mcpServers: McpServerEntry[]) => saveRuntime({ mcpServers });
/** Waits longer than a turn would, for machines that have much to do. */
const offer = async (ctx = createRuntime(), agentId = 'a1') => {
  await discoverMcpTools(agentId);
  const isStarting = () => Object.values(mcpServerStates()).some(({ status }) => status === 'starting');
  await waitUntil(() => !isStarting(), 60_000);
  registerMcpTools(ctx, await discoverMcpTools(agentId));
  return ctx;
};
const toolNames = (ctx: { tools: { registry: ReadonlyMap<string, unknown> } }) => [
  ...ctx.tools.registry.keys(),
];
/**
 * Room enough that the largest list used here, 100 tools with 900 characters of description each,
 * still fits. Tests about room override one of the two limits.
 */
const ROOMY = { contextLimit: 500_000, maxTools: 500 };
/**
 * Undefined once the link to the server has been closed, since closing clears its state.
 */
const stateOf = ({ id }: McpServerEntry) => mcpServerStates()[id];
/**
 * The time of the next attempt differs from run to run, so just its ISO form is compared. Tests
 * add the reason, which `toEqual` would otherwise report as a surplus field.
 */
const FAILED = { status: 'failed', retryAt: expect.stringMatching(/T.*Z$/) };
/**
 * A process that has ended but that its parent hasn't collected yet still has an entry in `/proc`,
 * with the state `Z` after its name in brackets. It counts as gone, like one whose entry can't be
 * read.
 */
const isGone = (pid: string) => {
  try {
    return readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return true;
  }
};

async function serve(listener: RequestListener) {
  // Port 0 lets the system choose a free one. It is known only after `listening`; before that
  // `address()` gives null.
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    [Symbol.asyncDispose]: async () => {
      // `close` waits for connections that are still open, and an event stream would keep it
      // waiting.
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
    },
  };
}

beforeEach(() => {
  // Emptied in place, because the console mocks hold on to this very array.
  logged.length = 0;
});
// Also after a test that failed halfway: with a faked `setTimeout` left behind, the waits of the
// next test would stand still.
afterEach(() => vi.useRealTimers());
afterAll(closeMcpServers);

test('a server behind each transport keeps one connection, which all agents share', async () => {
  await using remote = await startMcpServer();
  const headers = { 'X-Key': 'k1' };
  // The same server in four guises: a program whose arguments are saved as JSON text, an address
  // with its transport named, and two addresses without one. The last speaks the older form, which
  // is tried after the newer greeting was refused or stayed unanswered for three seconds.
  for (const settings of [
    { ...stdioServer(), args: JSON.stringify(stdioServer().args) as unknown as string[] },
    { transport: 'http', url: `${remote.url}/mcp`, headers },
    { url: `${remote.url}/mcp`, headers },
    { url: `${remote.url}/sse`, headers },
  ]) {
    const server = entry(settings);
    configure(server);
    const ctx = await offer();
    expect(ctx.tools.schemas()[0]).toMatchObject({
      function: { name: 'greet', description: 'Greets somebody.', parameters: { required: ['name'] } },
    });
    expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
    expect(await callTool(ctx, 'count')).toBe('1');
    // The server counts per session, so 2 proves that the second agent came through the connection
    // of the first; one of its own would have answered 1.
    expect(await callTool(await offer(createRuntime(), 'a2'), 'count')).toBe('2');
    expect(stateOf(server)).toEqual({ status: 'ready', tools: 12 });
  }
  expect(remote.requests.every(request => request.headers['x-key'] === 'k1')).toBe(true);
  // Without this, the wait for 0 sessions below would also pass if none had ever been counted.
  expect(remote.sessions()).toBeGreaterThan(0);
  // The settings are emptied first, so that no server is wanted any more when the cache is
  // dropped. Hanging up goes on in the background and tells the server to end its session, hence
  // the wait.
  saveRuntime({});
  invalidateCache();
  await waitUntil(() => remote.sessions() === 0);
  await waitUntil(() => logged.some(line => line.endsWith('stderr: starting')));
});

test('an address that leads to the workbench starts nothing there', async () => {
  await using backend = await startBackend();
  const url = `${backend.url}/api/config/locale`;
  // When it was added, its name may have led elsewhere.
  const headers = { Host: 'localhost', Connection: 'X-Tool-Server-Call', 'x-tool-server-call': '' };
  // Both extra headers try to get rid of the mark on the call: one is empty, the other names it
  // for a proxy to take out. `callServer` deletes `Connection` and sets the mark last, over
  // whatever the settings say.
  const server = entry({ transport: 'http', url, headers });
  configure(server);
  await offer();
  // A status of 421 isn't one that `maySpeakOlder` takes for an older server, so no second attempt
  // follows. The error travels as the cause of a `ServerFault`, where `reasonOf` finds the code
  // and picks this sentence.
  expect(stateOf(server)).toEqual({ ...FAILED, reason: expect.stringContaining('leads to the workbench') });
});

test('results keep what they hold, and an error is the answer of its call alone', async () => {
  configure(entry(stdioServer()));
  const ctx = await offer();
  expect(await callTool(ctx, 'picture')).toBe('A dot.\n[image]');
  expect(await callTool(ctx, 'nothing')).toBe('(no output)');
  expect(await callTool(ctx, 'dotted_name')).toBe('(no output)');
  expect(await callTool(ctx, 'loose')).toBe('(no output)');
  const [text, link] = (await callTool(ctx, 'document')).split('\n');
  // Five million characters arrive uncut, and the link follows on a line of its own.
  expect([text?.length, link]).toEqual([5_000_000, '[Report](file:///report.txt): of May']);
  await expect(callTool(ctx, 'fail')).rejects.toThrow('out of order');
  // The anchors demand the server's own words, with nothing put before or after them.
  await expect(callTool(ctx, 'refuse')).rejects.toThrow(/^No such page$/);
  // Had one of the errors counted as the loss of the server, it would be resting now.
  expect(await callTool(ctx, 'count')).toBe('1');
});

test('a server gets its arguments whole, also from a launcher that is a command file', async () => {
  // Quotes, blanks, `&`, `%PATH%` and a backslash at the end each mean something to a Windows
  // command line, and must reach the program as plain characters.
  const greeting = '{"a": "b c"} & %PATH% C:\\Users\\Jane Doe\\';
  const server = stdioServer(greeting);
  const launcher = join(process.env.VANTREL_DATA_DIR!, 'launch it.cmd');
  // `%*` hands on the arguments as they came. Without `@` the command itself would be echoed to
  // the output, where the protocol is spoken. The blank in the file's name puts the quoting of the
  // command to the test as well.
  writeFileSync(launcher, '@node %*\r\n');
  configure(entry(process.platform === 'win32' ? { ...server, command: launcher } : server));
  expect(await callTool(await offer(), 'greet', { name: 'Ada' })).toBe(`${greeting}, Ada!`);
});

test('no key of a server’s settings is told when it fails', async () => {
  // With `-e`, `process.argv` holds no script path, so `slice(1)` starts at `--token`. Joined to a
  // string, the arguments are separated by commas, as in the reason expected below.
  const fail = `console.error('Error: no way to ' + process.env.DB + ' with ' + process.argv.slice(1)); process.exit(1)`;
  // The last key has 700 characters, more than the 500 of `EXCERPT`. If the words were cut before
  // the keys are hidden, a piece would remain that no longer matches the key. `--mode=fast` has to
  // stay readable.
  const program = entry({
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', fail, '--', '--token', 'tea42', '--mode=fast', `--api-key=${'k'.repeat(700)}`],
    env: { DB: 'postgres://ann:p%40ss@db/shop', LEVEL: 'fast' },
  });
  // Sends back what it was given, as some servers do in their error pages: the key from the
  // address, the one from the header, and the first again in running text.
  await using remote = await serve((req, res) => {
    res.writeHead(500).end(`Denied: ${req.url} for ${req.headers.authorization} by key secret-1`);
  });
  const headers = { Authorization: 'Bearer abcdefgh' };
  const address = entry({ transport: 'http', url: `${remote.url}/mcp?api_key=secret-1&page=2`, headers });
  const greeting = 'Error: postgres://ann:pass@db';
  const working = entry({ ...stdioServer(greeting), env: { API_KEY: 'such page' } });
  configure(program, address, working);
  const ctx = await offer();
  expect(stateOf(program)).toMatchObject({
    reason: 'Error: no way to postgres://ann:***@db/shop with --token,***,--mode=fast,--api-key=***',
  });
  expect(logged.join()).toContain('stderr: Error: no way to postgres://ann:***@db/shop');
  expect(logged.join()).toContain('/mcp?api_key=***&page=2 for Bearer *** by key ***');
  // Looks at states and log together, and for pieces of keys too: three letters `k` would betray a
  // key hidden in part.
  expect(JSON.stringify([mcpServerStates(), logged])).not.toMatch(/p%40ss|tea42|kkk|secret-1|abcdefgh/);
  // The answer is `No such page`, and `such page` is the value of `API_KEY` in this entry.
  await expect(callTool(ctx, 'refuse')).rejects.toThrow(/^No \*\*\*$/);
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Error: postgres://ann:***@db, Ada!');
});

test('only servers that are there for the agent are asked', async () => {
  await using remote = await startMcpServer();
  const http = { transport: 'http', url: `${remote.url}/mcp` };
  // One is switched off, one is for another agent, and two lack what their transport needs: an
  // address for `sse`, a command for `stdio`.
  configure(
    entry({ ...http, enabled: false }),
    entry({ ...http, allowedAgents: ['a2'] }),
    entry({ transport: 'sse', command: 'x' }),
    entry({ transport: 'stdio', url: 'x' }),
  );
  expect(await discoverMcpTools('a1')).toEqual([]);
  // An empty result alone could also come from servers that were asked and then filtered out.
  expect(remote.requests).toHaveLength(0);
  // An agent may be listed with a prefix; it finds the server by its short id as well as by the
  // long one.
  configure(entry({ ...http, allowedAgents: ['CrewAI:a1'] }));
  expect(await discoverMcpTools('a1')).toHaveLength(12);
  expect(await discoverMcpTools('CrewAI:a1')).toHaveLength(12);
});

test('tools follow the settings from turn to turn and never replace others', async () => {
  saveRuntime({});
  const { ctx } = agentTools();
  const readFile = ctx.tools.registry.get('read_file');
  const builtIn = toolNames(ctx);
  const server = createMcpServer({ name: 'First', ...stdioServer('Hello') });
  createMcpServer({ name: 'Second', ...stdioServer('Good day') });
  await offer(ctx);
  // The same object as before, not an equal one: the server's `read_file` has to give way to the
  // built-in tool.
  expect(ctx.tools.registry.get('read_file')).toBe(readFile);
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
  expect(logged).toContain('[MCP] 工具 "read_file" 与本地工具冲突，跳过（First）');
  // Both servers offer `greet`. The first in the settings keeps the plain name, and the second
  // gets its server's name in front.
  expect(await callTool(ctx, 'Second_greet', { name: 'Ada' })).toBe('Good day, Ada!');
  const described = (name: string) => ctx.tools.registry.get(name)?.description;
  expect(['greet', 'Second_greet'].map(described)).toEqual([
    '[First] Greets somebody.',
    '[Second] Greets somebody.',
  ]);

  updateMcpServer(server.id, { args: stdioServer('Hi').args });
  // There is no new offer in between: a tool registered earlier reaches the server as it is set
  // now.
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hi, Ada!');
  updateMcpServer(server.id, { allowedAgents: ['a2'] });
  // Without the first server for this agent, the plain name is free and goes to the second.
  expect(await callTool(await offer(ctx), 'greet', { name: 'Ada' })).toBe('Good day, Ada!');
  saveRuntime({});
  expect(toolNames(await offer(ctx))).toEqual(builtIn);
});

test('names that models can’t call are replaced, and none is lost', () => {
  const ctx = createRuntime();
  const server = entry({});
  const tools = ['查询', '天气', 'a.b'].map(name => ({ server, tool: { name } }));
  registerMcpTools(ctx, tools);
  // Registering again has to give the same names. If the tools of the previous turn counted as
  // taken, the numbers would grow from turn to turn.
  registerMcpTools(ctx, tools);
  const described = ctx.tools.schemas().map(({ function: { name, description } }) => [name, description]);
  // Each character that isn't allowed becomes `_`, so both Chinese names turn into `__`, and the
  // second gets `_2` added. The original name leads the description, so that the model still
  // learns it.
  expect(described).toEqual([
    ['__', `查询: Tool 查询 from ${server.name}`],
    ['___2', `天气: Tool 天气 from ${server.name}`],
    ['a_b', `a.b: Tool a.b from ${server.name}`],
  ]);
});

test('tools that change nothing are known by what their server says', async () => {
  const inputSchema = { type: 'object' };
  const list = [
    { name: 'look', inputSchema, annotations: { readOnlyHint: true } },
    { name: 'order', inputSchema, annotations: { title: 'Order' } },
  ];
  configure(entry({ ...stdioServer(), env: { TOOLS: JSON.stringify(list) } }));
  const { registry } = (await offer()).tools;
  // Without the hint the field stays undefined; it isn't set to false.
  expect([...registry].map(([name, { onlyReads }]) => [name, onlyReads])).toEqual([
    ['look', true],
    ['order', undefined],
  ]);
});

test('a lost server is back at the next call, and is left alone for longer each time that this fails', async () => {
  // Rests are measured by `performance.now`, so minutes pass at once here, while the timers that
  // real processes depend on keep running.
  vi.useFakeTimers({ toFake: ['performance'] });
  const server = createMcpServer({ name: 'Fragile', ...stdioServer() });
  const ctx = await offer();
  const end = /^The program ended/;
  await expect(callTool(ctx, 'crash')).rejects.toThrow(end);
  expect(stateOf(server)).toEqual({ ...FAILED, reason: expect.stringMatching(end) });
  // A resting server still offers the tools it last told of.
  expect(await offer(ctx).then(toolNames)).toContain('greet');
  // 100 ms of the first rest of 3000 are left, and the call gets through nevertheless. Its success
  // sets `failures` back to 0, so the row below starts at 3 seconds again.
  vi.advanceTimersByTime(2900);
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');

  // 3000 ms times 3 to the power of the failures so far: 3, 9, 27, 81 and 243 seconds. The sixth
  // would be 729 and is held at 300.
  for (const seconds of [3, 9, 27, 81, 243, 300, 300]) {
    await expect(callTool(ctx, 'crash')).rejects.toThrow(end);
    // During the shortest rest a call may go through, as the one above did, and its success would
    // start the row anew.
    if (seconds > 3) {
      const refused = `MCP 服务器「Fragile」暂不可用（${seconds}s 冷却中）：The program ended`;
      await expect(callTool(ctx, 'greet')).rejects.toThrow(refused);
    }
    vi.advanceTimersByTime(seconds * 1000);
  }
  await expect(callTool(ctx, 'crash')).rejects.toThrow(end);
  // Saving the settings ends the rest, even though nothing in them changes and no time has passed.
  updateMcpServer(server.id, {});
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
});

unixTest('a server that comes later than the workbench is there a few seconds after that', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const there = join(process.env.VANTREL_DATA_DIR!, 'there');
  const { command, args } = stdioServer();
  // `sh -c` takes the first word after the script as `$0` and the rest as `$@`, so `exec` puts the
  // real server in the shell's place, on the same pipes. Until the file exists, the program just
  // fails.
  const script = `[ -e ${there} ] && exec "$0" "$@"; exit 1`;
  configure(entry({ transport: 'stdio', command: 'sh', args: ['-c', script, command, ...args] }));
  expect(await offer().then(toolNames)).toEqual([]);
  writeFileSync(there, '');
  // The file is there now, but the clock stands still, so the rest after the first failure isn't
  // over.
  expect(await offer().then(toolNames)).toEqual([]);
  vi.advanceTimersByTime(3000);
  expect(await offer().then(toolNames)).toContain('greet');
});

test('a server that was started again is greeted anew', async () => {
  await using first = await startMcpServer();
  configure(entry({ url: `${first.url}/mcp` }));
  const ctx = await offer();
  expect(await callTool(ctx, 'count')).toBe('1');
  first.forgetSessions();
  // The server no longer knows the session, so the link connects anew and repeats the request
  // without the caller noticing. The new session counts from 1; the old one would have said 2.
  expect(await callTool(ctx, 'count')).toBe('1');
});

const TERSE = `console.error('Key missing'); process.exit(1)`;
/** An error that has passed a dozen places with long names. */
const LONG_STORY = `
  const ${'far'.repeat(60)} = depth => {
    if (depth === 0) throw new Error('The module\\nis too old.\\nTry again');
    ${'far'.repeat(60)}(depth - 1);
  };
  ${'far'.repeat(60)}(12);`;

// The long story makes Node print a stack in which a name of 180 characters returns line after
// line. Of all that, just the message with its three lines may remain. The first address has a
// path that must not show up in the log.
test.each([
  [{ url: 'http://127.0.0.1:2/secret' }, /127\.0\.0\.1:2 refuses connections/],
  [{ transport: 'stdio', command: 'no-such' }, /^The program "no-such" was not found/],
  [{ transport: 'stdio', command: '/no such/program' }, /^The program "\/no such\/program" was not found/],
  [{ transport: 'stdio', command: 'npx -y server' }, /^There is no program "npx -y server".*"Arguments"/],
  [{ transport: 'stdio', command: process.execPath, args: ['-e', TERSE] }, /^Key missing$/],
  [
    {
      transport: 'stdio',
      command: process.execPath,
      args: ['-e', LONG_STORY],
    },
    /^Error: The module\nis too old\.\nTry again$/,
  ],
  [{ transport: 'stdio', command: process.execPath, args: ['-e', ''] }, /^The program ended without a word/],
])('tells why %j does not work', async (settings, reason) => {
  const server = entry(settings);
  // A working server stands beside the broken one: its 12 tools have to be offered although the
  // other fails.
  configure(server, entry(stdioServer()));
  const ctx = createRuntime();
  const note = await offerMcpTools(ctx, 'a1', ROOMY);
  expect(toolNames(ctx)).toHaveLength(12);
  expect(stateOf(server)).toEqual({ ...FAILED, reason: expect.stringMatching(reason) });
  expect(note).toContain(`- "${server.name}" can't be reached: `);
  expect(logged.join()).not.toContain('secret');
});

test('cancelling the turn ends a call at once and doesn’t blame the server', async () => {
  configure(entry(stdioServer()));
  const ctx = await offer();
  const controller = new AbortController();
  const pending = callTool(ctx, 'hang', {}, { signal: controller.signal });
  // Late enough for the request to be under way, so that a running call is cancelled and not one
  // that is yet to be sent.
  setTimeout(() => controller.abort(), 300);
  await expect(pending).rejects.toThrow('已取消');
  // The server isn't resting, so the cancelled call wasn't counted as its failure.
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
});

/** Counts its calls, answers one of `slow` only when that was cancelled, and knows no `ping`. */
const STUBBORN = `
  const say = (id, rest) => console.log(JSON.stringify({ jsonrpc: '2.0', id, ...rest }));
  const text = text => ({ result: { content: [{ type: 'text', text }] } });
  let calls = 0;
  require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
    const { id, method, params } = JSON.parse(line);
    if (method === 'initialize') {
      const { protocolVersion } = params;
      say(id, { result: { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 's', version: '1' } } });
    } else if (method === 'tools/list') say(id, { result: { tools: [{ name: 'slow' }, { name: 'count' }] } });
    else if (method === 'notifications/cancelled') say(params.requestId, text('late'));
    else if (params?.name === 'count') say(id, text(String(++calls)));
    else if (method === 'ping') say(id, { error: { code: -32601, message: 'Method not found' } });
  });`;

test('a server that answers a cancelled call all the same goes on, with what others do there', async () => {
  configure(entry({ transport: 'stdio', command: process.execPath, args: ['-e', STUBBORN] }));
  const ctx = await offer();
  const [mine, other] = [new AbortController(), new AbortController()];
  const call = ({ signal }: AbortController) => callTool(ctx, 'slow', {}, { signal }).catch(String);
  const calls = [call(mine), call(other)];
  expect(await callTool(ctx, 'count')).toBe('1');
  mine.abort();
  expect(await calls[0]).toContain('已取消');
  // The program handles its lines in order, so the late answer to the cancelled call comes out
  // before these. A program started anew would count from 1 again.
  for (const times of ['2', '3', '4']) expect(await callTool(ctx, 'count')).toBe(times);
  // The plain string wins the race unless the other call has already settled: it must not have
  // been ended along with the cancelled one.
  expect(await Promise.race([calls[1], 'waits'])).toBe('waits');
  other.abort();
  await calls[1];
});

test.each(['unknown', 'unanswered'])('a lost stream ends no server to which a ping is %s', async answer => {
  let calls = 0;
  const asked: string[] = [];
  const streams = new Set<ServerResponse>();
  await using remote = await serve(async (req, res) => {
    // The stream on which the client listens for messages. It is held open without a body, so the
    // headers have to be flushed for the client to see it at all.
    if (req.method === 'GET') {
      streams.add(res);
      res.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders();
      return;
    }
    const { id, method, params } = (await json(req)) as any;
    asked.push(method);
    const reply = (result: object) => {
      res.writeHead(200, { 'Content-Type': 'application/json', 'Mcp-Session-Id': 'one' });
      res.end(JSON.stringify({ jsonrpc: '2.0', id, ...result }));
    };
    if (method === 'initialize') {
      // A new greeting starts the count anew, which is how the last line tells a kept connection
      // from a fresh one.
      calls = 0;
      const { protocolVersion } = params;
      const serverInfo = { name: 's', version: '1' };
      reply({ result: { protocolVersion, capabilities: { tools: {} }, serverInfo } });
    } else if (method === 'tools/list') reply({ result: { tools: [{ name: 'count' }] } });
    else if (method === 'tools/call')
      reply({ result: { content: [{ type: 'text', text: String(++calls) }] } });
    else if (method !== 'ping') res.writeHead(202).end();
    else if (answer === 'unknown') reply({ error: { code: -32601, message: 'Method not found' } });
  });
  configure(entry({ transport: 'http', url: remote.url }));
  const ctx = await offer();
  expect(await callTool(ctx, 'count')).toBe('1');
  // The client opens the stream after the greeting, on its own time; before that there would be
  // nothing to cut.
  await waitUntil(() => streams.size > 0);
  // Faked before the streams are cut, because the time limit of the ping is set in answer to that.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  for (const stream of streams) stream.destroy();
  await vi.waitFor(() => expect(asked).toContain('ping'), PATIENCE);
  // Twice the five seconds that a ping may take. Running out of time is an `McpError`, just like
  // the unknown method, and `watch` leaves the connection alone after either.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(await callTool(ctx, 'count')).toBe('2');
});

unixTest(
  'a slow start costs a turn ten seconds and goes on, until nobody wants the server any more',
  async () => {
    const go = join(process.env.VANTREL_DATA_DIR!, 'go');
    const { command, args } = stdioServer();
    // Leaves a `sleep` behind as a descendant and tells its process id on stderr, then waits for
    // the file before it becomes the real server.
    const script = `sleep 60 & echo $! >&2; until [ -e ${go} ]; do sleep 0.05; done; exec "$0" "$@"`;
    const server = entry({ transport: 'stdio', command: 'sh', args: ['-c', script, command, ...args] });
    configure(server);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ctx = createRuntime();
    const offering = offerMcpTools(ctx, 'a1', ROOMY);
    // The offer sets its timers after some real work. If the clock were advanced earlier, they
    // would start counting from the later time and not run out.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(1), PATIENCE);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await offering).toContain('is still starting');
    vi.useRealTimers();
    // The turn has stopped waiting, but the start itself goes on; its own limit is five minutes.
    expect(stateOf(server)).toEqual({ status: 'starting' });

    writeFileSync(go, '');
    await waitUntil(() => stateOf(server)?.status === 'ready');
    expect(await offerMcpTools(ctx, 'a1', ROOMY)).toBeNull();
    expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');

    saveRuntime({});
    invalidateCache();
    await waitUntil(() => /stderr: (\d+)/.test(logged.join('\n')));
    const [, descendant = ''] = /stderr: (\d+)/.exec(logged.join('\n'))!;
    // Ending the shell alone wouldn't do: what it started has to go as well.
    await waitUntil(() => isGone(descendant));
    expect(stateOf(server)).toBeUndefined();
  },
);

unixTest(
  'a server whose tools are too many or too large is left out alone, and the agent knows',
  async () => {
    // The number is part of the name, so `t2_0` and `t100_0` don't clash when both lists are
    // registered.
    const tools = (number: number, description: string) =>
      Array.from({ length: number }, (_, i) => ({ name: `t${number}_${i}`, description }));
    const withTools = (list: unknown) => entry({ ...stdioServer(), env: { TOOLS: JSON.stringify(list) } });
    // Of the five entries, three are usable. A number as a name and `null` are dropped; `odd`
    // stays, with an empty object schema in place of its own.
    const small = withTools([
      ...tools(2, 'x'),
      { name: 5 },
      null,
      { name: 'odd', inputSchema: { type: 'string' } },
    ]);
    // 100 descriptions of 900 characters make 90,000, too much beside a context limit of 32,000
    // but not beside 500,000. The next list is one tool over the limit of 1000, and the last isn't
    // a list.
    const large = withTools(tools(100, 'x'.repeat(900)));
    const endless = withTools(tools(1001, 'x'));
    const broken = withTools('none');
    configure(large, small, endless, broken);

    const ctx = createRuntime();
    const note = await offerMcpTools(ctx, 'a1', { ...ROOMY, contextLimit: 32_000 });
    expect(ctx.tools.schemas().map(({ function: { name, parameters } }) => [name, parameters])).toEqual(
      ['t2_0', 't2_1', 'odd'].map(name => [name, { type: 'object', properties: {} }]),
    );
    expect(note).toContain(
      `"${large.name}" was left out: its 100 tools are more than your model has room for.`,
    );
    // Being left out is no failure: the server stays ready and just notes for which agent it had
    // no room.
    expect([large, endless, broken].map(stateOf)).toEqual([
      { status: 'ready', tools: 100, leftOutFor: ['a1'] },
      { ...FAILED, reason: expect.stringContaining('more than 1000 tools') },
      { ...FAILED, reason: expect.stringContaining('no list of tools') },
    ]);

    // This time the number decides: 100 tools don't fit into 50, while the 3 of the small server
    // do.
    await offerMcpTools(ctx, 'a1', { ...ROOMY, maxTools: 50 });
    expect(toolNames(ctx)).toHaveLength(3);
    await offerMcpTools(ctx, 'a1', ROOMY);
    expect(toolNames(ctx)).toHaveLength(103);
    // Once there is room again, 3 and 100 tools are registered and the note about the agent is
    // gone from the state.
    expect(stateOf(large)).toEqual({ status: 'ready', tools: 100 });
  },
);
