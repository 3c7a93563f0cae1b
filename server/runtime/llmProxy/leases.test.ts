/*
 * Checks the life of the shared gateway with real processes: handing it out, replacing it after a
 * save, restarting it after its death and ending it with the backend. A local model server plays
 * the vendor and records what reaches it. The tests share the state of the lease module and the
 * stored models, so their order matters, and holds must be given back because later tests count
 * them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { startModelServer } from '../../../testing/modelServer.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import { saveModels } from '../../storage/models/index.ts';
import { streamChat } from '../llm/index.ts';
import {
  ensureProxy,
  type GatewayLease,
  getProxyStatus,
  releaseProxy,
  retainProxy,
  viaProxy,
} from './index.ts';

const model = await startModelServer();
const entry = (id: string): LlmEntry => ({
  id,
  name: id,
  provider: 'openai',
  model: `${id}-at-vendor`,
  baseUrl: model.baseUrl,
  apiKey: 'sk-secret-key',
});
const messages = () => [{ role: 'user' as const, content: 'Hi' }];
const ask = async (id: string, lease: GatewayLease) => {
  const chunks = await Array.fromAsync(streamChat({ ...viaProxy(entry(id), lease), messages: messages() }));
  return chunks.map(chunk => (chunk.type === 'content' ? chunk.text : '')).join('');
};
const isUp = (lease: GatewayLease) =>
  fetch(`${lease.baseUrl}/health/liveliness`).then(
    () => true,
    () => false,
  );

beforeAll(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  saveModels({ llms: [entry('first')] });
});
afterAll(() => model.close());

test('shares one gateway, which knows the vendor’s name and key of a model', async () => {
  expect(getProxyStatus()).toEqual({
    status: 'standby',
    port: null,
    modelCount: null,
    inflight: 0,
    retiring: 0,
  });
  const [one, two] = await Promise.all([ensureProxy(), ensureProxy()]);
  expect(one).toBe(two);
  expect(getProxyStatus()).toMatchObject({ status: 'up', modelCount: 1, inflight: 2, retiring: 0 });

  expect(await ask('first', one)).toBe('Hello.');
  // The call itself carried only the id and the gateway's key, so the name and key seen here were
  // put in by the gateway.
  expect(model.requests.at(-1)).toMatchObject({
    headers: { authorization: 'Bearer sk-secret-key' },
    body: { model: 'first-at-vendor' },
  });
  releaseProxy(one);
  releaseProxy(two);
  // One release too many must leave the count at 0. At -1, the next hold would bring it to 0 and
  // look like none.
  releaseProxy(two);
  releaseProxy(null);
  expect(getProxyStatus()).toMatchObject({ status: 'up', inflight: 0 });
});

test('lets a stream finish on the old gateway after the models have changed', async () => {
  const old = await ensureProxy();
  const isReplaced = Promise.withResolvers<void>();
  // The vendor sends A and then keeps the stream open, so the gateway is replaced in the middle of
  // an answer.
  model.answer([{ text: 'A' }, { until: isReplaced.promise }, { text: 'B' }]);
  const answer = ask('first', old);
  // The first test made one request; the second shows that this stream has reached the vendor
  // before the models change.
  await waitUntil(() => model.requests.length === 2);

  saveModels({ llms: [entry('first'), entry('second')] });
  const fresh = await ensureProxy();
  expect(await ask('second', fresh)).toBe('Hello.');
  expect(getProxyStatus()).toMatchObject({ modelCount: 2, inflight: 1, retiring: 1 });

  isReplaced.resolve();
  expect(await answer).toBe('AB');
  // The new hold has to come before the release: the count goes from 1 to 2 and back to 1. The
  // other way round it would touch 0 and stop the retired gateway.
  const background = retainProxy(old);
  releaseProxy(old);
  expect(await isUp(old)).toBe(true);
  releaseProxy(background);
  // Stopping doesn't wait for the process to end, hence the polling.
  await waitUntil(async () => !(await isUp(old)));
  expect(getProxyStatus()).toMatchObject({ inflight: 1, retiring: 0 });
  releaseProxy(fresh);
});

test('never hands out a gateway that began to start before the last save', async () => {
  saveModels({ llms: [entry('third')] });
  // Not awaited on purpose: the start has already read the list with one model when the next save
  // comes. Both callers then go round again and get a gateway that knows both models.
  const early = ensureProxy();
  saveModels({ llms: [entry('third'), entry('fourth')] });
  const late = await ensureProxy();
  expect(await ask('fourth', late)).toBe('Hello.');
  releaseProxy(await early);
  releaseProxy(late);
});

test('starts anew when the gateway has died, at the same address for those who hold it', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const die = async (lease: GatewayLease) => {
    // The lease isn't retired, so this end counts as a death. The pause before a restart leaves
    // time to see the standby state.
    lease.stop();
    await waitUntil(() => getProxyStatus().status === 'standby');
  };
  const held = await ensureProxy();
  await die(held);
  await waitUntil(() => isUp(held));
  expect(await ask('fourth', held)).toBe('Hello.');
  // The restart puts the same record back in place, and the files haven't changed, so the caller
  // gets that record with a second hold.
  expect(await ensureProxy()).toBe(held);
  expect(getProxyStatus()).toMatchObject({ status: 'up', inflight: 2 });

  // With no holds left, the next death brings no restart, and a later caller gets a gateway with a
  // newly drawn port and key.
  releaseProxy(held);
  releaseProxy(held);
  await die(held);
  const next = await ensureProxy();
  expect(next.baseUrl).not.toBe(held.baseUrl);
  expect(await ask('fourth', next)).toBe('Hello.');
  releaseProxy(next);
});

test('leaves no gateway behind when the backend is killed', async () => {
  const backend = spawn(process.execPath, [
    '--eval',
    `import('${import.meta.dirname}/leases.ts').then(async ({ ensureProxy }) => {
      console.log('at ' + (await ensureProxy()).baseUrl);
      setInterval(() => {}, 1000);
    })`,
  ]);
  let baseUrl: string | undefined;
  backend.stdout.on('data', text => {
    // Output may come in several pieces; one without the address must not wipe out what was found.
    baseUrl = /^at (.+)$/m.exec(text)?.[1] ?? baseUrl;
  });
  await waitUntil(() => baseUrl);
  const lease = { baseUrl } as GatewayLease;
  expect(await isUp(lease)).toBe(true);
  // SIGKILL leaves the backend no chance to clean up, so the gateway has to notice the closed
  // channel by itself.
  backend.kill('SIGKILL');
  await once(backend, 'exit');
  await waitUntil(async () => !(await isUp(lease)));
});
