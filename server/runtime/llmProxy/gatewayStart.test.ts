/*
 * Checks what callers learn when a gateway can't start, and how one that runs elsewhere is used.
 * Each test loads the modules afresh under its own environment, where LITELLM_BIN names either a
 * missing path or a small script that exits at once.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

/**
 * The .js ending makes the backend run it with its own Node, so it needs no execute permission.
 */
const program = join(process.env['VANTREL_DATA_DIR']!, 'gateway.js');

beforeEach(() => {
  // Otherwise the import would return the modules of the test before, with their old settings and
  // state.
  vi.resetModules();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => vi.unstubAllEnvs());

/** The settings of the environment are read while the modules load. */
async function loadWith(env: Record<string, string>) {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  return import('./index.ts');
}

test('says where it looked for a gateway that is missing', async () => {
  const { ensureProxy } = await loadWith({ LITELLM_BIN: '/nowhere/gateway' });
  await expect(ensureProxy()).rejects.toThrow('litellm 不可用: /nowhere/gateway');
});

test('tries once more when a gateway dies at its start, and then tells its last words', async () => {
  const starts = `${program}.starts`;
  writeFileSync(
    program,
    `require('node:fs').appendFileSync(${JSON.stringify(starts)}, 'x');
     console.log('PYTHONPATH=' + process.env.PYTHONPATH);
     console.error('No space left');
     process.exit(3);`,
  );
  const { ensureProxy, getProxyStatus } = await loadWith({ LITELLM_BIN: program, PYTHONPATH: '/elsewhere' });
  // The second call joins the start that the first has begun, so both fail with the same error.
  const both = await Promise.allSettled([ensureProxy(), ensureProxy()]);
  for (const result of both) {
    const { message } = (result as PromiseRejectedResult).reason;
    expect(message).toContain('启动即退出（code=3）');
    expect(message).toContain('No space left');
    expect(message).toContain('PYTHONPATH=undefined');
  }
  // The script adds one x per run: two callers shared one start and its single retry, which makes
  // two runs and not four.
  expect(readFileSync(starts, 'utf8')).toBe('xx');
  expect(getProxyStatus().status).toBe('standby');
});

test('uses a gateway that runs elsewhere as it is', async () => {
  const { ensureProxy, getProxyStatus } = await loadWith({
    LITELLM_BIN: '/nowhere/gateway',
    LITELLM_PROXY_URL: 'http://gateway.test:4000/',
    LITELLM_PROXY_KEY: 'shared',
  });
  // With an outside address no program is looked up, so the missing path does no harm.
  expect(await ensureProxy()).toMatchObject({ baseUrl: 'http://gateway.test:4000', apiKey: 'shared' });
  expect(getProxyStatus()).toMatchObject({ status: 'up', port: 4000, modelCount: null, inflight: 1 });
});
