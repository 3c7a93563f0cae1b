/*
 * Tests the model catalogue against a local HTTP server whose answer each test scripts, and a
 * shipped registry written to disk. The same model m1 has 1 token in the fetched registry and 1000
 * in the shipped one, which tells the two apart. Every test loads the modules afresh, since the
 * times of the last fetch live in module state.
 */
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

const dataDir = process.env.VANTREL_DATA_DIR!;
/**
 * Gives m0, m1 and so on, each with its number as its token limit. The tests use 50 of them for a
 * registry that is accepted and 49 for one that is refused.
 */
const models = (count: number, provider: string) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, n) => [`m${n}`, { litellm_provider: provider, max_input_tokens: n }]),
  );

let requests = 0;
let answer: (res: ServerResponse) => void;
const server = createServer((_req, res) => {
  requests++;
  answer(res);
});
// Port 0 lets the system pick a free one; it can be read from the address only once the server
// listens.
server.listen(0, '127.0.0.1');
await once(server, 'listening');
afterAll(() => server.close());

// The registry that comes with the gateway program.
const shipped = join(dataDir, 'gateway', '_internal', 'litellm');
mkdirSync(shipped, { recursive: true });
writeFileSync(
  join(shipped, 'model_prices_and_context_window_backup.json'),
  JSON.stringify({ 'vendor/m1': {}, m1: { max_input_tokens: 1000 } }),
);
// The program itself is never created here: the path only leads to the registry beside it.
process.env.LITELLM_BIN = join(dataDir, 'gateway', 'program');
process.env.VANTREL_MODEL_REGISTRY_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

/** The catalogue as a new process finds it. */
async function startCatalog() {
  // All three are imported after the same reset, so they share one new set of module state.
  vi.resetModules();
  return {
    ...(await import('./modelCatalog.ts')),
    ...(await import('../../storage/models/index.ts')),
    ...(await import('../../runtime/llmProxy/registry.ts')),
  };
}

// Without this, the registry that one test fetched would be found by the next in place of the
// shipped one.
beforeEach(() => {
  requests = 0;
  rmSync(join(dataDir, 'cache'), { recursive: true, force: true });
});

test('keeps what it fetched for hours, and for the next start', async () => {
  answer = res => res.end(JSON.stringify(models(50, 'remote')));
  const first = await startCatalog();
  // Two calls at once must share one download, which the count of requests confirms below.
  const [catalog] = await Promise.all([first.getModelCatalog(), first.getModelCatalog()]);
  expect(catalog).toMatchObject({
    sources: { registry: 'remote' },
    registry: { m1: { max_input_tokens: 1 } },
  });
  expect(catalog.presets.map(preset => preset.vendor)).toHaveLength(13);
  expect(await first.getModelCatalog()).toBe(catalog);
  expect(requests).toBe(1);

  // The second start reads what the first left on disk; currentCatalog fetches nothing, and only
  // the named source differs.
  const second = await startCatalog();
  expect(second.currentCatalog()).toEqual({ ...catalog, sources: { ...catalog.sources, registry: 'cache' } });
});

/**
 * Spaces are valid before any JSON and no length is announced, so only counting the bytes that
 * arrive can end this download.
 */
function* endlessly() {
  for (;;) yield Buffer.alloc(1024 * 1024, ' ');
}
// The first of the two that are too large announces 9 MiB, over the limit of 8; the second
// announces nothing and never ends.
test.each<[string, typeof answer]>([
  ['invalid model registry', res => res.end(JSON.stringify(models(49, 'remote')))],
  ['invalid model registry entry', res => res.end(JSON.stringify({ ...models(50, 'remote'), bad: [] }))],
  ['model catalog HTTP 503', res => res.writeHead(503).end('{}')],
  ['model catalog too large', res => res.writeHead(200, { 'Content-Length': 9 * 1024 * 1024 }).write('{')],
  ['model catalog too large', res => void pipeline(endlessly, res, () => {})],
])('keeps the shipped registry after "%s", and asks again only later', async (reason, script) => {
  answer = script;
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { getModelCatalog, registryModelCaps } = await startCatalog();
  const catalog = await getModelCatalog();
  expect(warn).toHaveBeenCalledExactlyOnceWith(`[ModelCatalog] 远程目录不可用，保留现有目录：${reason}`);
  warn.mockRestore();
  expect(catalog).toMatchObject({ sources: { registry: 'bundled' }, updatedAt: null });
  // Comes well within the five minutes after the failed attempt, so no second request may go out.
  await getModelCatalog();
  expect(requests).toBe(1);

  // A name that isn't listed is looked up by its last part, so both of these find m1. "vendor/m1"
  // has an entry of its own, which counts although it is empty. "constructor" exists on every
  // plain object but is no model.
  expect(registryModelCaps('openai/m1')).toEqual({ contextLength: 1000, maxTokens: null });
  expect(registryModelCaps('openai/relay/m1')).toEqual({ contextLength: 1000, maxTokens: null });
  expect(registryModelCaps('vendor/m1')).toEqual({ contextLength: null, maxTokens: null });
  expect(registryModelCaps('constructor')).toBeNull();
});
