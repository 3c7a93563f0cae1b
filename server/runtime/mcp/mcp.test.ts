import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { agentTools, callTool } from '../../../testing/agentTools.ts';
import { waitUntil } from '../../../testing/backend.ts';
import { startMcpServer, stdioServer } from '../../../testing/mcpServer.ts';
import { createMcpServer, updateMcpServer } from '../../services/settings/runtimeConfig/index.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { saveRuntime } from '../../storage/settings/index.ts';
import { createRuntime } from '../session/runtimeContext.ts';
import { discoverMcpTools, invalidateCache, registerMcpTools } from './index.ts';

const logged: string[] = [];
for (const name of ['log', 'warn'] as const) {
  vi.spyOn(console, name).mockImplementation((...words) => void logged.push(words.join(' ')));
}
let count = 0;
/** Every server has an id of its own, as a failure is remembered by it. */
const entry = (settings: Partial<McpServerEntry>): McpServerEntry => {
  const id = `server-${++count}`;
  return { id, name: id, ...settings };
};
const configure = (...mcpServers: McpServerEntry[]) => saveRuntime({ mcpServers });
const offer = async (ctx = createRuntime(), agentId = 'a1') => {
  registerMcpTools(ctx, await discoverMcpTools(agentId));
  return ctx;
};
const toolNames = (ctx: { tools: { registry: ReadonlyMap<string, unknown> } }) => [
  ...ctx.tools.registry.keys(),
];

beforeEach(() => {
  logged.length = 0;
});
afterEach(() => vi.useRealTimers());

test('a server behind each transport offers its tools and answers calls', async () => {
  await using remote = await startMcpServer();
  const headers = { 'X-Key': 'k1' };
  for (const settings of [
    { ...stdioServer(), args: JSON.stringify(stdioServer().args) as unknown as string[] },
    { transport: 'http', url: `${remote.url}/mcp`, headers },
    { url: `${remote.url}/sse`, headers },
  ]) {
    configure(entry(settings));
    const ctx = await offer();
    expect(ctx.tools.schemas()[0]).toMatchObject({
      function: { name: 'greet', description: 'Greets somebody.', parameters: { required: ['name'] } },
    });
    expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
    expect(await callTool(ctx, 'picture')).toBe('A dot.\n[image]');
    expect(await callTool(ctx, 'nothing')).toBe('(no output)');
    expect(await callTool(ctx, 'dotted_name')).toBe('(no output)');
    expect(await callTool(ctx, 'loose')).toBe('(no output)');
  }
  expect(remote.requests.every(request => request.headers['x-key'] === 'k1')).toBe(true);
  await waitUntil(() => remote.sessions() === 0);
  expect(logged.filter(line => /发现 8 个工具$/.test(line))).toHaveLength(3);
  await waitUntil(() => logged.some(line => line.endsWith('stderr: starting')));
});

test('only servers that are there for the agent are asked', async () => {
  await using remote = await startMcpServer();
  const http = { transport: 'http', url: `${remote.url}/mcp` };
  configure(
    entry({ ...http, enabled: false }),
    entry({ ...http, allowedAgents: ['a2'] }),
    entry({ transport: 'sse', command: 'x' }),
    entry({ transport: 'stdio', url: 'x' }),
  );
  expect(await discoverMcpTools('a1')).toEqual([]);
  expect(remote.requests).toHaveLength(0);
  configure(entry({ ...http, allowedAgents: ['CrewAI:a1'] }));
  expect(await discoverMcpTools('a1')).toHaveLength(8);
  const asked = remote.requests.length;
  await discoverMcpTools('CrewAI:a1');
  expect(remote.requests).toHaveLength(asked);
});

test('tools follow the settings from turn to turn and never replace others', async () => {
  saveRuntime({});
  const { ctx } = agentTools();
  const readFile = ctx.tools.registry.get('read_file');
  const builtIn = toolNames(ctx);
  const server = createMcpServer({ name: 'First', ...stdioServer('Hello') });
  createMcpServer({ name: 'Second', ...stdioServer('Good day') });
  await offer(ctx);
  expect(ctx.tools.registry.get('read_file')).toBe(readFile);
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
  expect(logged).toContain('[MCP] 工具 "read_file" 与本地工具冲突，跳过（First）');
  expect(logged).toContain('[MCP] 工具 "greet" 与本地工具冲突，跳过（Second）');

  updateMcpServer(server.id, { args: stdioServer('Hi').args });
  expect(await callTool(await offer(ctx), 'greet', { name: 'Ada' })).toBe('Hi, Ada!');
  updateMcpServer(server.id, { allowedAgents: ['a2'] });
  expect(await callTool(await offer(ctx), 'greet', { name: 'Ada' })).toBe('Good day, Ada!');
  saveRuntime({});
  expect(toolNames(await offer(ctx))).toEqual(builtIn);
});

test('names that models can’t call are replaced, and none is lost', () => {
  const ctx = createRuntime();
  const server = entry({});
  const tools = ['查询', '天气', 'a.b'].map(name => ({ server, tool: { name } }));
  registerMcpTools(ctx, tools);
  registerMcpTools(ctx, tools);
  const described = ctx.tools.schemas().map(({ function: { name, description } }) => [name, description]);
  expect(described).toEqual([
    ['__', `查询: Tool 查询 from ${server.name}`],
    ['___2', `天气: Tool 天气 from ${server.name}`],
    ['a_b', `a.b: Tool a.b from ${server.name}`],
  ]);
});

test('a server that fails is left alone for five minutes', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  await using remote = await startMcpServer();
  const server = entry({ transport: 'http', url: `${remote.url}/mcp` });
  configure(
    server,
    entry({ url: 'http://127.0.0.1:2/secret' }),
    entry({ transport: 'stdio', command: 'no-such' }),
  );
  const ctx = await offer();
  expect(toolNames(ctx)).toHaveLength(8);
  expect(logged).toContainEqual(expect.stringMatching(/发现失败: .*127\.0\.0\.1:2/));
  expect(logged).toContainEqual(expect.stringMatching(/发现失败: .*no-such ENOENT/));
  expect(logged.join()).not.toContain('secret');

  await expect(callTool(ctx, 'fail')).rejects.toThrow('out of order');
  const asked = remote.requests.length;
  expect(toolNames(await offer(ctx))).toHaveLength(8);
  await expect(callTool(ctx, 'greet')).rejects.toThrow(`MCP 服务器「${server.name}」暂不可用（300s 冷却中）`);
  invalidateCache();
  expect(await discoverMcpTools()).toEqual([]);
  expect(remote.requests).toHaveLength(asked);

  vi.advanceTimersByTime(301_000);
  expect(await discoverMcpTools()).toHaveLength(8);
});

test('cancelling the turn ends a call at once and doesn’t blame the server', async () => {
  configure(entry(stdioServer()));
  const ctx = await offer();
  const controller = new AbortController();
  const pending = callTool(ctx, 'hang', {}, { signal: controller.signal });
  setTimeout(() => controller.abort(), 300);
  expect(await pending).toBe('已取消');
  expect(await callTool(ctx, 'greet', { name: 'Ada' })).toBe('Hello, Ada!');
});

test('a hanging server costs ten seconds, and its process goes with all it has started', async () => {
  const script = 'sleep 60 & echo $$ $! >&2; wait';
  configure(entry({ transport: 'stdio', command: 'sh', args: ['-c', script] }));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const discovery = discoverMcpTools();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await discovery).toEqual([]);
  vi.useRealTimers();
  expect(logged).toContainEqual(expect.stringMatching(/发现失败: connect timeout$/));
  const said = /stderr: (\d+) (\d+)/;
  await waitUntil(() => said.test(logged.join('\n')));
  const pids = said.exec(logged.join('\n'))!.slice(1);
  const isGone = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
    } catch {
      return true;
    }
  };
  await waitUntil(() => pids.every(isGone));
});
