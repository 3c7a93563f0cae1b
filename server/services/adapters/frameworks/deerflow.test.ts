/*
 * Runs the DeerFlow adapter against a small HTTP server on a free local port, so that real
 * requests are checked. A test fills `answers` with what the server should return, calls the
 * adapter, and reads from `asked` what arrived. Both are reset before each test, leaving just the
 * health check and the list of skills.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { DeerFlowAdapter } from './deerflowAdapter.ts';
import { webAddress } from './webAddress.ts';

/** What the server answers, by method and path; anything else is missing. */
let answers: Record<string, unknown>;
const asked: { path: string; authorization?: string; body: unknown }[] = [];
const server = createServer(async (req, res) => {
  const path = `${req.method} ${req.url}`;
  const body = req.method === 'POST' ? await json(req) : undefined;
  asked.push({ path, authorization: req.headers.authorization, body });
  const answer = answers[path];
  // An empty string gives a 200 with no body at all; `JSON.stringify` would have sent two quotes.
  // A path without an entry gets a 404 whose body is `"missing"`, quotes included.
  res
    .writeHead(answer === undefined ? 404 : 200)
    .end(answer === '' ? '' : JSON.stringify(answer ?? 'missing'));
}).listen(0, '127.0.0.1');
// The port is known once the server listens, and the address below needs it.
await once(server, 'listening');
/**
 * A socket scheme, a base path and a closing slash: the requests must still arrive by HTTP under
 * `/flow/` with no doubled slash.
 */
const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/flow/`;
afterAll(() => server.close());
beforeEach(() => {
  asked.length = 0;
  answers = { 'GET /flow/health': '', 'GET /flow/api/skills': { skills: ['search'] } };
});

test('lists its one agent, asks it and gives the reply', async () => {
  const adapter = new DeerFlowAdapter({ url, token: 'secret' });
  const hear = vi.fn();
  adapter.on('message', hear);
  await expect(adapter.send('deerflow-main', 'x')).rejects.toThrow('DeerFlow not connected');
  await adapter.connect();
  expect(await adapter.listAgents()).toMatchObject([
    { id: 'deerflow-main', status: 'online', skills: ['search'], framework: 'deerflow' },
  ]);

  // Two entries come from the agent, one marked by `type` and one by `role`; the last one, `Done`,
  // has to be the reply.
  const messages = [
    { type: 'human' },
    { type: 'ai', content: 'Early' },
    { role: 'assistant', content: 'Done' },
  ];
  answers['POST /flow/api/threads'] = { thread_id: 't1' };
  answers['POST /flow/api/runs/wait'] = { values: { messages } };
  // For a workflow step the full prompt goes out, not the title.
  const step = { type: 'workflow_step', content: { title: 'Step', fullPrompt: 'All of it' } };
  expect(await adapter.send('deerflow-main', step)).toMatchObject({ success: true, threadId: 't1' });
  expect(hear).toHaveBeenCalledWith(expect.objectContaining({ from: 'deerflow-main', content: 'Done' }));
  // The run is the last request, after the one that created thread `t1`, whose id it must carry.
  expect(asked.at(-1)).toMatchObject({
    authorization: 'Bearer secret',
    body: {
      assistant_id: 'lead_agent',
      input: { messages: [{ role: 'user', content: 'All of it' }] },
      config: { configurable: { thread_id: 't1' } },
      context: { mode: 'standard' },
    },
  });
});

test('a run goes out without a thread, and its failure is told', async () => {
  const adapter = new DeerFlowAdapter({ url });
  await adapter.connect();
  // Creating the thread gets a 404 too, yet the run is still sent, with a made-up thread id. The
  // error reported is that of the run, and `send` resolves with it rather than rejecting.
  const result = { success: false, error: 'HTTP 404: "missing"' };
  expect(await adapter.send('', 'hello')).toEqual(result);
  expect(asked.at(-1)!.body).toMatchObject({
    config: { configurable: { thread_id: expect.stringMatching(/^thread_\d+$/) } },
  });
});

test('finds, reads and deletes earlier conversations', async () => {
  const adapter = new DeerFlowAdapter({ url });
  // The two entries name their id differently, and the second has no title, so its name is built
  // from the id. The space in `a b` must reach the server as `%20`.
  answers['POST /flow/api/threads/search'] = [{ threadId: 'a b', title: 'Trip' }, { id: 'c' }];
  answers['GET /flow/api/threads/a%20b'] = { values: {} };
  answers['DELETE /flow/api/threads/a%20b'] = '';
  expect(await adapter.listSessions()).toMatchObject([
    { id: 'a b', name: 'Trip' },
    { id: 'c', name: 'Thread c' },
  ]);
  expect(await adapter.getThreadHistory('a b')).toEqual({ values: {} });
  // No answer is set for deleting `c`, so the 404 turns into `false` instead of an exception.
  expect([await adapter.deleteThread('a b'), await adapter.deleteThread('c')]).toEqual([true, false]);
});

test('says that the server is not there', async () => {
  answers = {};
  const adapter = new DeerFlowAdapter({ url });
  // Takes the `error` event, which the emitter would otherwise throw itself.
  adapter.on('error', () => {});
  await expect(adapter.connect()).rejects.toThrow('DeerFlow health check failed');
  expect(adapter.connected).toBe(false);
});

// Socket schemes become their HTTP counterparts, a closing slash goes and a port stays; an address
// without a scheme gives null, as does an empty one.
test.each([
  ['wss://far.example/flow/', 'https://far.example/flow'],
  ['https://far.example:8443', 'https://far.example:8443'],
  ['ws://far.example', 'http://far.example'],
  ['far.example:2026', null],
  ['', null],
])('%s is asked at %s', (given, address) => {
  expect(webAddress(given)).toBe(address);
});
