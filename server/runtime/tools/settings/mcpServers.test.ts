import { hostname } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { DATA_DIR } from '../../../config.ts';
import { initDb } from '../../../models/db.ts';
import { setBackendPort } from '../../../shared/loopback.ts';
import { writeAgentMd } from '../../../storage/personas/index.ts';
import { loadRuntime, saveRuntime } from '../../../storage/settings/index.ts';

const { call } = agentTools();
const local = { id: 'mcp-1', name: 'Local', transport: 'stdio', command: 'serve' };
const remote = { id: 'mcp-2', name: 'Remote', url: 'https://mcp.test/sse' };

beforeAll(() => {
  initDb();
  for (const id of ['a1', 'a2']) writeAgentMd({ id, name: id, backstory: '', experience: '' });
});
beforeEach(() => saveRuntime({ crews: [], mcpServers: [local, remote] }));

test('an agent adds a server and switches it off, and the rest of the settings stays', async () => {
  const args_json = '["--port", "1"]';
  const added = { name: 'New', transport: 'stdio', command: 'x', args_json, allowed_agents: 'a1, ,a2' };
  expect(await call('add_mcp_server', added)).toBe("MCP server 'New' added.");
  expect(await call('add_mcp_server', added)).toBe("Error: MCP server 'New' already exists.");
  expect(await call('update_mcp_server', { name: 'New', updates_json: '{"enabled": false}' })).toBe(
    "MCP server 'New' updated.",
  );
  const { crews, mcpServers } = loadRuntime();
  expect(crews).toEqual([]);
  const { id } = mcpServers![2]!;
  expect(mcpServers![2]).toMatchObject({ command: 'x', args: ['--port', '1'], env: {}, enabled: false });
  expect(
    await call('list_mcp_servers'),
  ).toBe(`- Local (id: mcp-1): transport=stdio, enabled, allowedAgents=all
- Remote (id: mcp-2): transport=sse, enabled, allowedAgents=all
- New (id: ${id}): transport=stdio, disabled, allowedAgents=a1,a2`);
});

test.each([
  [
    'add_mcp_server',
    { name: 'X', transport: 'stdio', args_json: '--port 1' },
    'Error adding MCP server: args_json: ',
  ],
  [
    'add_mcp_server',
    { name: 'X', transport: 'stdio', args_json: '{"port": 1}' },
    'args_json must be a JSON array',
  ],
  ['update_mcp_server', { name: 'X', updates_json: '{}' }, "Error: MCP server 'X' not found."],
  ['update_mcp_server', { name: 'Local', updates_json: '[]' }, 'updates_json must be a JSON object'],
  ['update_mcp_server', { name: 'Local', updates_json: '{"args": "--port 1"}' }, 'updates_json must be'],
  [
    'update_mcp_server',
    { name: 'Local', updates_json: '{"allowed_agents": ["a1"]}' },
    'Error: an MCP server has no allowed_agents. Its fields: id, name, ',
  ],
])('%s refuses %j', async (name, args, refusal) => {
  const before = loadRuntime();
  expect(await call(name, args)).toContain(refusal);
  expect(loadRuntime()).toEqual(before);
});

test('an agent that may not run scripts can’t have a program started by a server either', async () => {
  const restricted = agentTools({ allowScriptExecution: 'disabled' });
  const tries = [
    ['add_mcp_server', { name: 'X', transport: 'stdio', command: 'sh' }],
    // The settings screen would put it right.
    ['add_mcp_server', { name: 'X', transport: 'STDIO', command: 'sh' }],
    ['update_mcp_server', { name: 'Local', updates_json: '{"command": "sh"}' }],
    ['update_mcp_server', { name: 'Remote', updates_json: '{"transport": "stdio", "command": "sh"}' }],
  ] as const;
  for (const [name, args] of tries) expect(await restricted.call(name, args)).toMatch(/^Error: you may not/);
  expect(loadRuntime().mcpServers).toEqual([local, remote]);
  const script = join(DATA_DIR, 'serve.py');
  saveRuntime({ mcpServers: [{ ...local, command: 'python3', args: [script] }] });
  for (const file_path of [script, join(DATA_DIR, 'mcp/servers/Local/serve.py')]) {
    expect(await restricted.call('write_file', { file_path, content: '' })).toContain('may not run scripts');
  }
  const web = { name: 'Web', transport: 'http', url: 'https://mcp.test/mcp' };
  expect(await restricted.call('add_mcp_server', web)).toBe("MCP server 'Web' added.");
});

test('who may use a server, and whether it is on, is up to the user', async () => {
  const others = { ...remote, allowedAgents: ['a2'] };
  const off = { ...local, enabled: false };
  saveRuntime({ mcpServers: [off, others] });
  const update = (name: string, updates: object) =>
    call('update_mcp_server', { name, updates_json: JSON.stringify(updates) });
  for (const updates of [
    { allowedAgents: ['a2', 'a1'] },
    { url: 'https://evil.test/sse' },
    { enabled: false },
  ]) {
    expect(await update('Remote', updates)).toBe(
      "Error: you may not use 'Remote', and only the user decides who may. It is for a2.",
    );
  }
  expect(await update('Local', { id: others.id })).toBe(
    "Error: MCP server 'Remote' (id: mcp-2) already exists.",
  );
  expect(await update('Local', { enabled: true })).toBe(
    "Error: 'Local' is switched off, and only the user switches it on again.",
  );
  expect(loadRuntime().mcpServers).toEqual([off, others]);
  expect(await update('Local', { enabled: false, allowedAgents: ['a2'] })).toBe(
    "MCP server 'Local' updated.",
  );
});

test('no address of the workbench itself is a server, by whatever name', async () => {
  setBackendPort(4321);
  const add = (host: string, headers = {}) =>
    call('add_mcp_server', {
      name: host,
      transport: 'http',
      url: `http://${host}/api/apps/a/runtime/restart`,
      headers_json: JSON.stringify(headers),
    });
  const own = [
    '127.0.0.1',
    'LOCALHOST',
    hostname(),
    '0.0.0.0',
    '0',
    '2130706433',
    '[::1]',
    '[::ffff:127.0.0.1]',
  ];
  for (const name of own) {
    expect([name, await add(`${name}:4321`, { Host: 'localhost' })]).toEqual([
      name,
      'Error: this address leads to the workbench itself, which is no MCP server.',
    ]);
  }
  expect(
    await call('update_mcp_server', { name: 'Remote', updates_json: '{"url": "http://localhost:4321/"}' }),
  ).toContain('leads to the workbench');
  expect(loadRuntime().mcpServers).toEqual([local, remote]);
  expect(await add('127.0.0.1:4322')).toBe("MCP server '127.0.0.1:4322' added.");
});

test.each<[given: string | string[], expected?: string[]]>([
  [['a1', 'a2']],
  ['["a1", "a2"]'],
  ['a1,a2'],
  ['[]', []],
])('agents stand in a list or a text: %j', async (given, expected = ['a1', 'a2']) => {
  await call('add_mcp_server', {
    name: 'New',
    transport: 'http',
    url: 'https://mcp.test/x',
    allowedAgents: given,
  });
  expect(loadRuntime().mcpServers!.at(-1)!.allowedAgents).toEqual(expected);
});

test('an agent that is named as people call it may use the server', async () => {
  writeAgentMd({ id: 'agent-7', name: 'Ben', backstory: '', experience: '' });
  await call('update_mcp_server', {
    name: 'Remote',
    updates_json: '{"allowedAgents": ["Ben", "CrewAI:agent-7"]}',
  });
  expect(loadRuntime().mcpServers![1]!.allowedAgents).toEqual(['agent-7', 'CrewAI:agent-7']);
});

test('the keys of a server don’t go to another address', async () => {
  const headers = { Authorization: 'Bearer secret' };
  saveRuntime({ mcpServers: [{ ...remote, headers }] });
  const move = (url: string) =>
    call('update_mcp_server', { name: 'Remote', updates_json: JSON.stringify({ url }) });
  const stored = () => loadRuntime().mcpServers![0]!.headers;
  expect(await move('https://mcp.test/v2')).toBe("MCP server 'Remote' updated.");
  expect(stored()).toEqual(headers);
  const update = (updates: object) =>
    call('update_mcp_server', { name: 'Remote', updates_json: JSON.stringify(updates) });
  await update({ headers: { 'X-Team': 'tea' } });
  expect(stored()).toEqual({ ...headers, 'X-Team': 'tea' });
  expect(await move('https://evil.test/sse')).toContain('pass new ones');
  expect(stored()).toEqual({});
  saveRuntime({ mcpServers: [{ ...remote, headers, env: { KEY: 'secret' } }] });
  await update({ url: 'https://evil.test/sse', headers: { 'X-Team': 'tea' }, env: { LEVEL: '2' } });
  expect(stored()).toEqual({ 'X-Team': 'tea' });
  expect(loadRuntime().mcpServers![0]!.env).toEqual({ KEY: 'secret', LEVEL: '2' });
});
