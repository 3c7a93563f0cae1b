/*
 * Checks how adapters are connected, replaced and listened to. The first test drives the built-in
 * runtime over HTTP on a started backend; the others call the wiring functions directly, with
 * Outside in place of a real framework. What the wiring broadcasts lands in `sent`, which is
 * emptied after each test. Configs, adapters and the database carry over between tests: the job
 * test needs the `far` adapter that the test before it connected.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { addListener } from '../../events/sse.ts';
import { initDb, queryAll } from '../../models/db.ts';
import { createJob, getJob } from '../../models/job.ts';
import { createStep } from '../../models/jobSteps.ts';
import { loadConfig, saveConfig } from '../../storage/settings/index.ts';
import { startWorkflow } from '../workflow/index.ts';
import { activeAdapters } from './activeAdapters.ts';
import type { AdapterOptions } from './frameworks/index.ts';
import { connectAdapterManual, updateAdapterConfigs } from './wiring.ts';

/** Stands for an outside agent framework. */
class Outside extends EventEmitter {
  /**
   * In order of construction, so the length shows how often an adapter was created and `at(-1)` is
   * the newest.
   */
  static created: Outside[] = [];
  /**
   * While this is set, each instance refuses to connect and reports itself unhealthy.
   */
  static refusal: Error | null = null;
  type = 'hermes';
  name: string;
  options: AdapterOptions;

  constructor(options: AdapterOptions) {
    super();
    this.name = options.name!;
    this.options = options;
    Outside.created.push(this);
  }

  async connect() {
    // The outcome comes in a later turn of the event loop, so an attempt stays pending for a
    // while, as with a real socket.
    await new Promise(setImmediate);
    if (Outside.refusal) throw Outside.refusal;
    this.emit('connected');
  }

  /**
   * A healthy adapter is kept by the next connect; an unhealthy one is disconnected and replaced.
   */
  healthCheck = async () => Outside.refusal === null;
  disconnect = vi.fn(async () => {});
  listAgents = async () => [{ id: 'scout' }];
  send = vi.fn(async (_agentId: string, _message: any) => ({ success: true }));
}

// Vitest hoists this above the imports, so the class may be touched only inside `createAdapter`,
// which runs once Outside is defined.
vi.mock('./frameworks/index.ts', () => ({
  isAdapterEnabled: () => true,
  createAdapter: (_type: string, options: AdapterOptions) => new Outside(options),
}));

const sent: { event: string; data: any }[] = [];
beforeAll(() => {
  initDb();
  addListener((event, data) => sent.push({ event, data }));
});
afterEach(() => {
  // Emptied in place, because the listener keeps pushing to this same array.
  sent.length = 0;
});

test('the built-in runtime connects at start and is switched by hand', async () => {
  await using backend = await startBackend();
  const post = async (path: string) => {
    const response = await backend.request(`/api/adapter/${path}`, { method: 'POST' });
    return [response.status, await response.json()];
  };
  expect(await backend.json('/health')).toMatchObject({ adapters: ['CrewAI'] });

  const events = await backend.events();
  expect(await post('CrewAI/disconnect')).toEqual([200, { success: true, message: 'Disconnected' }]);
  await events.next('adapter_updated', ({ name, connected }) => name === 'CrewAI' && !connected);
  // A disconnect by hand announces the change but leaves the entry in `activeAdapters`, and the
  // list reported here stays as it was.
  expect(await backend.json('/health')).toMatchObject({ adapters: ['CrewAI'] });

  expect(await post('CrewAI/connect')).toEqual([200, { success: true, message: 'Connected' }]);
  expect(await post('nobody/connect')).toEqual([404, { success: false, message: 'Adapter not found' }]);
  // Connecting needs a config and fails without one, while disconnecting a name that has no
  // adapter counts as done.
  expect(await post('nobody/disconnect')).toEqual([200, { success: true, message: 'Not connected' }]);
});

test('an outside framework is connected once, and what it pushes is shown and kept', async () => {
  const config = loadConfig();
  config.adapters.push({ type: 'hermes', name: 'far', url: 'https://far.example/agents', enabled: true });
  saveConfig(config);

  // The name is not in `adapterConfigs` yet, so the first call reloads the settings. It also
  // registers its attempt before the second call looks, and both wait for that one.
  await Promise.all([connectAdapterManual('far'), connectAdapterManual('far')]);
  const [adapter] = Outside.created;
  expect(Outside.created).toHaveLength(1);
  expect(adapter!.options.url).toBe('wss://far.example/agents');
  expect(activeAdapters.get('far')).toBe(adapter);

  // Drops the events of connecting, so that the indexes below start with the pairing.
  sent.length = 0;
  adapter!.emit('pairing_complete', { deviceId: 'device-1', token: 'secret' });
  // Both messages are broadcast, but only the final one is logged: the delta leaves no row. The
  // final one names its sender with a prefix, `far:scout`, and is kept as `scout`, with its object
  // content as JSON text.
  adapter!.emit('message', { from: 'scout', content: 'half a', state: 'delta' });
  adapter!.emit('message', { agent: 'far:scout', content: { found: 3 }, state: 'final' });
  expect(sent.map(({ event }) => event)).toEqual([
    'adapter_pairing_complete',
    'agent_message',
    'agent_message',
  ]);
  // An exact comparison, which would fail if the token were passed on too.
  expect(sent[0]!.data).toEqual({ name: 'far', deviceId: 'device-1' });
  expect(queryAll('SELECT from_agent, to_agent, content FROM message_log')).toEqual([
    { from_agent: 'scout', to_agent: 'dashboard', content: '{"found":3}' },
  ]);
});

test('an outside framework works on the step of a job, and says in its messages which', async () => {
  const adapter = activeAdapters.get('far') as unknown as Outside;
  const { id: jobId } = createJob({ title: 'Far' });
  const { id: stepId } = createStep({ jobId, title: 'Look', agent: 'far:scout' });
  const { executionId } = (await startWorkflow(jobId)) as { executionId: string };
  // The step names `far:scout`; the adapter itself is given the bare id.
  const [agentId, message] = adapter.send.mock.lastCall!;
  expect([agentId, message]).toMatchObject(['scout', { type: 'workflow_step', jobId, stepId, executionId }]);

  const say = (content: string) => adapter.emit('message', { from: 'scout', content });
  // Left open before the execution id, so that the messages below can differ in just that part.
  const marker = `[WORKFLOW job-${jobId} step-1`;
  say('On my way');
  // A completion that names another execution must not finish the job.
  say(`${marker} execution-old]\nstatus: complete`);
  expect(getJob(jobId)!.status).toBe('in-progress');
  say(`Seen\n${marker} execution-${executionId}]\nstatus: complete`);
  await waitUntil(() => getJob(jobId)!.status === 'done');
  expect(
    queryAll('SELECT 1 FROM message_log WHERE job_id = ? AND from_agent = ?', [jobId, 'scout']),
  ).toHaveLength(2);
});

test('an adapter that was refused gives way to one with the new settings', async () => {
  Outside.refusal = new Error('Wrong token');
  // Replaces the entry and reloads the configs before connecting. The reload is needed because
  // `connectAdapterManual` reads the settings by itself only for a name it doesn't know, and would
  // otherwise go on with the old token.
  const connect = (token: string) => {
    const config = loadConfig();
    const others = config.adapters.filter(({ name }) => name !== 'late');
    saveConfig({ ...config, adapters: [...others, { type: 'hermes', name: 'late', url: 'ws://x', token }] });
    updateAdapterConfigs();
    return connectAdapterManual('late');
  };
  await expect(connect('old')).rejects.toThrow('Wrong token');
  // An adapter becomes active on its `connected` event, which a refused one never emits.
  expect(activeAdapters.has('late')).toBe(false);
  const refused = Outside.created.at(-1)!;
  // The refusal still holds, so this attempt fails as well; what counts is that the old adapter
  // was ended and a new one created.
  await expect(connect('new')).rejects.toThrow();
  // It would go on trying, and its replies would be there twice.
  expect(refused.disconnect).toHaveBeenCalled();
  expect(Outside.created.at(-1)!.options.token).toBe('new');
});
