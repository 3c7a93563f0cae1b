/*
 * Tests `openBridge` over a real message channel, with the test in the part of the host at the
 * second port. `asked` gathers what the page sends and `say` answers it. Each test opens a new
 * channel and bridge, so the ids start at `c1` again.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openBridge } from './bridge.ts';

let channel: MessageChannel;
let vnx: ReturnType<typeof openBridge>;
/** What the page has asked for so far. */
let asked: Record<string, unknown>[];
beforeEach(() => {
  channel = new MessageChannel();
  vnx = openBridge(channel.port1);
  asked = [];
  // Setting `onmessage` also starts the port; a listener added otherwise would need `start()`.
  channel.port2.onmessage = ({ data }) => void asked.push(data);
});
afterEach(() => channel.port1.close());

const say = (message: object) => channel.port2.postMessage({ ns: 'vnxapp', ...message });

/** Messages arrive in order: with this answer, all before it are there. */
async function isHeard(): Promise<void> {
  const call = vnx.storage.get('last');
  // The request has to arrive here first, as the answer needs its id.
  await expect.poll(() => asked.at(-1)?.args).toEqual({ key: 'last' });
  say({ id: asked.at(-1)!.id, ok: true });
  await call;
}

test('each call gets its own answer, in whatever order they come', async () => {
  const heard: unknown[] = [];
  // Throws on purpose: a failing callback must neither end the call nor keep the next chunk,
  // `null`, from being heard.
  const onChunk = (text: string) => {
    heard.push(text);
    throw new Error('a broken page');
  };
  const chat = vnx.chat('agent-001', 'Hi', { onChunk });
  const value = vnx.storage.get('a');
  await expect
    .poll(() => asked)
    .toEqual([
      { ns: 'vnxapp', id: 'c1', method: 'chat', args: { agentId: 'agent-001', message: 'Hi' } },
      { ns: 'vnxapp', id: 'c2', method: 'storage.get', args: { key: 'a' } },
    ]);
  // Neither an id that nobody waits for nor a foreign `ns` may settle a call; otherwise `chat`
  // would end here and not with `Hello`.
  say({ id: 'c9', ok: true, result: 'for nobody' });
  channel.port2.postMessage({ ns: 'other', id: 'c1', ok: true });
  say({ id: 'c1', chunk: 'He' });
  say({ id: 'c1', chunk: null });
  say({ id: 'c2', ok: true, result: 1 });
  expect(await value).toBe(1);
  say({ id: 'c1', ok: true, result: 'Hello' });
  say({ id: 'c1', chunk: 'too late' });
  expect(await chat).toBe('Hello');
  // Without this wait the check could pass merely because `too late` hadn't arrived yet.
  await isHeard();
  expect(heard).toEqual(['He', null]);
});

test('values that a framework watches over are sent like others', async () => {
  // `postMessage` can't clone a proxy, so the values must be turned into plain ones on the way,
  // the inner row as well as the list.
  const rows = new Proxy([new Proxy({ month: 'May' }, {})], {});
  void vnx.storage.set('rows', rows);
  await expect
    .poll(() => asked)
    .toMatchObject([{ method: 'storage.set', args: { key: 'rows', value: [{ month: 'May' }] } }]);
});

test('a refusal has a code, and what can be no message is refused at once', async () => {
  const refused = [vnx.fs.read('a'), vnx.fs.read('b')];
  say({ id: 'c1', ok: false, error: { code: 'NOT_FOUND', message: 'none' } });
  say({ id: 'c2', ok: false });
  await expect(refused[0]).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'none' });
  await expect(refused[1]).rejects.toMatchObject({ code: 'INTERNAL', message: 'bridge error' });
  // No answer is sent for this call: the promise is rejected because a function can't be cloned.
  await expect(vnx.storage.set('a', () => {})).rejects.toThrow('could not be cloned');
});

test('the page is described once', async () => {
  say({ type: 'init', payload: { locale: 'en' } });
  const first = await vnx.ready();
  say({ type: 'init', payload: { locale: 'zh-CN' } });
  // Once this returns, the second `init` has arrived too, so the same object from `ready` shows
  // that it changed nothing.
  await isHeard();
  expect(first).toEqual({ locale: 'en' });
  expect(await vnx.ready()).toBe(first);
});
