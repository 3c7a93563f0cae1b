/*
 * Checks the program from outside the browser: one test talks to a started backend over HTTP, the
 * others run Node as a child process and compare what it prints. The child processes import
 * scripts by relative path, so the tests must run from the folder that holds `scripts`.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../testing/backend.ts';
import { say, withModel } from '../testing/chat.ts';
import { startModelServer } from '../testing/modelServer.ts';

test('the backend serves the built page, and answers over the gateway', async () => {
  await using model = await startModelServer();
  model.answerAlways('Hello from the model.');
  await using backend = await startBackend(withModel(model, { agents: ['ann'], viaGateway: true }));
  // A path that names no file still gets the page, so a screen can be opened by its address.
  expect(await (await backend.request('/any/screen')).text()).toContain('<div id="app">');

  // The stream is opened before the message is sent, so that the final event can't be missed.
  const events = await backend.events();
  const { taskId } = await say(backend, 'ann', 'Hello');
  const isEnd = (event: any) => event.taskId === taskId && event.type === 'complete';
  expect((await events.next('agent_progress', isEnd)).data.response).toBe('Hello from the model.');
  expect(await backend.json('/health/detailed')).toMatchObject({
    status: 'healthy',
    components: { llm_proxy: { status: 'up' } },
  });
});

test('what keeps the workbench from starting is told in a sentence', () => {
  // Overwrites the version inside the child before the check is loaded, so no old Node has to be
  // installed.
  const old = "Object.defineProperty(process.versions, 'node', { value: '12.22.0' })";
  const start = "import('./scripts/lib/workbench.mjs').then(({ openWorkbench }) => openWorkbench(() => {}))";
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-start-'));
  const told = (script: string, env: object) =>
    spawnSync('node', ['--eval', script], { env: { ...process.env, ...env }, encoding: 'utf8' }).stderr;
  // The anchors allow this one line and nothing else, so a stack trace would fail the test.
  expect(told(`${old}; require('./scripts/lib/needNode.cjs')`, {})).toMatch(
    /^Vantrel needs Node \d+ or newer, and this is Node 12\.22\.0\.\n$/,
  );
  expect(told(start, { VANTREL_DATA_DIR: '/dev/null' })).toMatch(/^The data folder, \/dev\/null, can't.+\n$/);
  expect(told(start, { VANTREL_DATA_DIR: dataDir, PORT: 'http', VANTREL_LOCALE: 'en-US' })).toContain(
    '[Startup] failed: PORT names no port',
  );
  rmSync(dataDir, { recursive: true });
});

test('the start tells the user the address and how to end it, and the log the rest', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-start-'));
  const env = { ...process.env, VANTREL_DATA_DIR: dataDir, DISPLAY: '', WAYLAND_DISPLAY: '' };
  const script = "import('./scripts/lib/workbench.mjs').then(({ openWorkbench }) => openWorkbench(() => {}))";
  const program = spawn('node', ['--eval', script], { env });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    stream.on('data', text => {
      output += text;
    });
  }
  // Listens before the signal is sent; an exit that came earlier would otherwise be waited for in
  // vain.
  const ended = once(program, 'exit');
  await waitUntil(() => output.includes('Ctrl-C'), 60_000);
  const address = /http:\S+/.exec(output)![0];
  expect(await (await fetch(address)).text()).toContain('<div id="app">');
  program.kill('SIGINT');
  // Code 0 without a signal means that the program handled SIGINT and ended by itself; had the
  // signal killed it, this would be [null, 'SIGINT'].
  expect(await ended).toEqual([0, null]);
  // The whole output is compared, so any extra line fails; only empty ones are dropped.
  expect(output.split('\n').filter(Boolean)).toEqual([
    'Starting…',
    `Vantrel is open at ${address}`,
    expect.stringContaining(dataDir),
    'Vantrel is closed.',
  ]);
  expect(readFileSync(join(dataDir, 'server.log'), 'utf8')).toContain('running on port');
  rmSync(dataDir, { recursive: true });
});
