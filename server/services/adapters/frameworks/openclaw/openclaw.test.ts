/*
 * Drives the adapter over a local WebSocket against a test gateway that is started anew for each
 * test. The tests steer that gateway through its fields and methods, to make it strict, silent,
 * restarted or talkative, and watch what the adapter emits and returns. Adapters come from
 * create(), which collects their messages and registers them to be disconnected afterwards.
 * Listeners for single events are set up before the step that triggers them, or the event could
 * pass unheard.
 */
import { once } from 'node:events';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { waitUntil } from '../../../../../testing/backend.ts';
import { type OpenClawGateway, startOpenClawGateway } from '../../../../../testing/openclawGateway.ts';
import type { PushedMessage } from '../types.ts';
import { OpenClawAdapter } from './index.ts';

const home = process.env.VANTREL_DATA_DIR!;
const identityOf = (name: string, file: string) => join(home, '.openclaw', 'identity', name, file);

let gateway: OpenClawGateway;
const adapters: OpenClawAdapter[] = [];
beforeEach(async () => {
  vi.stubEnv('HOME', home);
  gateway = await startOpenClawGateway();
});
afterEach(async () => {
  // Adapters go before the gateway, or they would try to reconnect to one that is gone. The splice
  // also empties the list for the next test.
  for (const adapter of adapters.splice(0)) await adapter.disconnect();
  await gateway[Symbol.asyncDispose]();
});

function create(options: { name?: string; token?: string } = {}) {
  const url = `ws://127.0.0.1:${gateway.port}`;
  // The options come last so that a test can replace the name or token. The short delay keeps
  // reconnects within the time a test can wait.
  const adapter = new OpenClawAdapter({ name: 'far', url, token: 'secret', reconnectDelay: 50, ...options });
  adapters.push(adapter);
  const messages: PushedMessage[] = [];
  adapter.on('message', message => messages.push(message));
  // This is the adapter itself with the array attached, so messages goes on filling while the test
  // runs.
  return Object.assign(adapter, { messages });
}

test('lists the agents, sends a message and gives the reply', async () => {
  const adapter = create();
  await expect(adapter.send('main', { content: 'x' })).rejects.toThrow(
    '[OpenClaw:far] Not connected to Gateway',
  );
  await adapter.connect();
  const agent = { id: 'main', name: 'main', status: 'online', framework: 'openclaw', connected: true };
  expect(await adapter.listAgents()).toEqual([{ ...agent, sessions: [] }]);
  expect(await adapter.getAgentStatus('far:main')).toMatchObject(agent);

  const sent = await adapter.send('far:main', { type: 'chat', content: 'hello' });
  expect(sent).toMatchObject({ success: true, messageId: expect.any(String) });
  // The send has ended with the gateway's acceptance alone; both pieces of the reply may still be
  // on their way. The second repeats the first, as each piece carries all text so far.
  await waitUntil(() => adapter.messages.length === 2);
  const { runId } = sent as { runId?: string };
  expect(adapter.messages).toMatchObject([
    { agent: 'far:main', type: 'chat', content: 'You said', state: 'delta', messageId: runId },
    { agent: 'far:main', type: 'chat', content: 'You said hello', state: 'final', messageId: runId },
  ]);
});

test('tells of a run that has failed once, and nothing of conversations that others have', async () => {
  const adapter = create();
  await adapter.connect();
  const sessionKey = 'agent:main:morlith';
  const text = (...texts: string[]) => ({ content: texts.map(text => ({ type: 'text', text })) });
  // Dropped although it is final, because its session key doesn't end in "morlith".
  gateway.say({ runId: 'a', sessionKey: 'agent:main:main', state: 'final', message: text('Private') });
  gateway.say({ runId: 'b', sessionKey, state: 'status', phase: 'starting_model' });
  gateway.say({ runId: 'b', sessionKey, state: 'error', errorMessage: 'No key' });
  // The same run fails again with other words; the run id decides, so only "No key" is told.
  gateway.say({ runId: 'b', sessionKey, state: 'error', errorMessage: 'Agent failed: No key' });
  // A tool call without text gives empty content and therefore no message.
  gateway.say({ runId: 'c', sessionKey, state: 'delta', message: { content: [{ type: 'tool_use' }] } });
  const message = { content: [{ type: 'tool_result' }, ...text('All ', 'done').content] };
  gateway.say({ runId: 'c', sessionKey, state: 'final', message });
  // Six events leave two messages. The last event sent yields the second one, so the earlier five
  // have been dealt with by then.
  await waitUntil(() => adapter.messages.length === 2);
  expect(adapter.messages).toMatchObject([
    { content: 'No key', state: 'final', messageId: 'b' },
    { content: 'All done', state: 'final', type: 'tool_chat' },
  ]);
});

test('comes back after a restart of the gateway, and only while it is wanted', async () => {
  const adapter = create();
  await adapter.connect();
  // Deliberately not awaited yet: the call is under way when the gateway goes down. As listAgents
  // catches its errors, the later await checks that the call ends at all.
  const waiting = adapter.listAgents();
  const back = once(adapter, 'connected');
  const lost = once(adapter, 'disconnected');
  await gateway.restart();
  await lost;
  expect(adapter.connected).toBe(false);
  await waiting;
  await back;
  expect(await adapter.listAgents()).toHaveLength(1);

  // Connecting once more while connected has to leave the connection usable.
  await adapter.connect();
  expect(await adapter.healthCheck()).toBe(true);
  await adapter.disconnect();
  // Emptied so that only calls made after the disconnect would show up.
  gateway.calls.length = 0;
  await gateway.restart();
  // Four times the reconnect delay of 50 ms, enough for an unwanted attempt to become visible.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect([adapter.connected, gateway.calls]).toEqual([false, []]);
});

test('says that the token is wrong, and asks nobody to approve the device', async () => {
  const adapter = create({ token: 'guessed' });
  const asked = vi.fn();
  adapter.on('pairing_required', asked);
  await expect(adapter.connect()).rejects.toThrow('unauthorized: gateway token mismatch');
  expect(asked).not.toHaveBeenCalled();
});

test('waits for its approval, which lasts for all later starts', async () => {
  gateway.isStrict = true;
  const adapter = create();
  const asked = once(adapter, 'pairing_required');
  // Ends without an error although nothing is connected yet, since connect swallows
  // PAIRING_REQUIRED.
  await adapter.connect();
  const [{ requestId, message, deviceId }] = await asked;
  expect(message).toContain(`openclaw devices approve ${requestId}`);
  expect([adapter.connected, adapter.isDevicePaired()]).toEqual([false, false]);

  const connected = once(adapter, 'connected');
  // No second connect follows: the adapter has to notice the approval and connect by itself.
  gateway.approve(requestId);
  await connected;
  expect(adapter.isDevicePaired()).toBe(true);
  await adapter.disconnect();
  // Both adapters are created before the first one connects. The gateway is still strict, so they
  // get in only with what was stored after the approval.
  for (const restarted of [create(), create()]) {
    await restarted.connect();
    expect([restarted.connected, restarted.getDeviceId()]).toEqual([true, deviceId]);
  }
});

test('gives up on a gateway that says nothing, and tries again', async () => {
  gateway.token = null;
  const adapter = create();
  // Only these two are faked, and before connect, so that its timers can be moved by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The expectation is attached before time moves, so the rejection finds a handler.
  const refused = expect(adapter.connect()).rejects.toThrow('no connect.challenge received');
  vi.advanceTimersByTime(15_000);
  // The gateway has to speak again before the next 50 ms pass, as they set off the new attempt.
  gateway.token = 'secret';
  vi.advanceTimersByTime(50);
  vi.useRealTimers();
  await refused;
  await once(adapter, 'connected');
});

test('keeps its identity to itself, and makes another when the keys are damaged', () => {
  const first = create().getDeviceId();
  expect(create().getDeviceId()).toBe(first);
  // The mask keeps the permission bits alone; 0o600 lets only the owner read and write.
  for (const file of ['device.json', 'device-private.pem']) {
    expect(statSync(identityOf('far', file)).mode & 0o777).toBe(0o600);
  }
  const other = create({ name: 'other' }).getDeviceId();
  // The file still holds a valid key, but one that doesn't belong to far's public key, so the pair
  // fails as a whole.
  writeFileSync(
    identityOf('far', 'device-private.pem'),
    readFileSync(identityOf('other', 'device-private.pem')),
  );
  // The new device must not take over the identity of the foreign key either.
  expect([first, other]).not.toContain(create().getDeviceId());
  // None of these names is a single plain folder name, so creating the adapter already throws.
  for (const name of ['..', 'a/b', '../far', 'a\\b'])
    expect(() => create({ name })).toThrow('becomes a folder');
});
