/*
 * Runs a backend between a scripted company server and a model server, and follows usage reports,
 * keys and brand through failures, restarts and a change of member. Each test starts with a member
 * registered, an official key bound and an official model chosen. From there a chat makes a
 * report, sync forces an exchange, and channel.script decides how the company answers, with null
 * for its ordinary answer.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { type CompanyServer, MEMBER, png, startCompanyServer } from '../../../testing/companyServer.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';
import {
  answerExchange,
  OFFICIAL_KEY,
  offerChannel,
  type ScriptedChannel,
} from '../../../testing/officialChannel.ts';

let company: CompanyServer;
let channel: ScriptedChannel;
let model: ModelServer;
/** The newest is at work; the first one owns their data. */
let backends: TestBackend[];

beforeEach(async () => {
  company = await startCompanyServer();
  channel = offerChannel(company);
  model = await startModelServer();
  backends = [await startBackend(withModel(model))];
  // The member has to come first: binding a key without company credentials is refused with 400.
  await post('/api/company/member', { ...MEMBER, server_url: company.url });
  await post('/api/token/bind', { api_key: OFFICIAL_KEY });
  await post('/api/crewai/config', { activeLlmId: 'official:ep-1' });
});

afterEach(async () => {
  for (const backend of backends.reverse()) await backend[Symbol.asyncDispose]();
  await company[Symbol.asyncDispose]();
  await model.close();
});

const backend = () => backends.at(-1)!;
const post = (path: string, body: object = {}) => backend().json(path, { body });
const status = async () => (await backend().json('/api/token/status')).token;
const sync = async () => (await post('/api/token/sync')).token;

async function endAndRestart(signal: NodeJS.Signals): Promise<void> {
  await backend().stop(signal);
  const { dataDir } = backend();
  backends.push(await startBackend({ ...withModel(model), prepare: undefined, dataDir }));
}

async function chat(): Promise<void> {
  // Listening starts before the message is sent, or a quick answer could complete unheard.
  const events = await backend().events();
  const { taskId } = await say(backend(), 'agent-001', 'Hello');
  await events.next('agent_progress', event => event.taskId === taskId && event.type === 'complete');
  events.close();
}

test('the company hears of each call once, however the backend ends', async () => {
  await chat();
  // A kill leaves no time for the exchange at the end, so the report comes from the one that the
  // next start makes.
  await endAndRestart('SIGKILL');
  await waitUntil(() => channel.reports.size === 1);

  await chat();
  // The company books the second report, but the script itself writes no answer, and the backend
  // is killed without knowing that it arrived. After the restart it has to be settled again, and
  // the three entries at the end show that it still counts once.
  channel.script = (_payload, _res, keepBooks) => keepBooks();
  void sync().catch(() => {});
  await waitUntil(() => channel.reports.size === 2);
  channel.script = null;
  await endAndRestart('SIGKILL');
  expect(await sync()).toMatchObject({ unacknowledged: 0 });

  await chat();
  await backend().stop('SIGTERM');
  expect([...channel.reports.values()].map(({ tokens_in }) => tokens_in)).toEqual([10, 10, 10]);
});

test('nothing is lost or asked without end while the company server is not itself', async () => {
  await chat();
  // Each row pairs the sync_error to expect with the answer that leads to it. The order of the
  // last two matters: a body without a token only releases the reports and marks no error, so its
  // null is the one that the row before has put in place of busy.
  const faults: [string | null, NonNullable<ScriptedChannel['script']>][] = [
    ['http_503', (_payload, res) => res.writeHead(503).end()],
    ['http_307', (_payload, res) => res.writeHead(307, { Location: company.storageUrl }).end()],
    ['invalid_answer', (_payload, res) => res.end('<p>Log in to use the network of this hotel</p>')],
    ['ECONNRESET', (_payload, res) => res.destroy()],
    ['token_unavailable', (_payload, res) => answerExchange(channel, res, { protocol_version: 1 })],
    ['busy', (_payload, res) => answerExchange(channel, res, { success: false, error: 'busy' })],
    // One that doesn't speak of reports at all, and one without official models.
    [null, (_payload, res) => answerExchange(channel, res, {})],
    [null, (_payload, res) => res.end('{}')],
  ];
  for (const [sync_error, script] of faults) {
    channel.script = script;
    const sent = channel.payloads.length;
    expect(await sync()).toMatchObject({ sync_error, unacknowledged: 1, bound: true, enabled: true });
    // One payload per sync: an exchange repeats at once only after an answer that settled
    // something.
    expect(channel.payloads.length).toBe(sent + 1);
  }
  expect(company.requests.filter(request => request.startsWith('POST')).length).toBe(channel.payloads.length);
  channel.script = null;
  expect(await sync()).toMatchObject({ unacknowledged: 0, token_unavailable: false });
});

test('a workbench that was away for two weeks settles everything by itself', async () => {
  // Set before the chat and kept through the stop, whose last exchange would otherwise deliver the
  // report.
  channel.script = (_payload, res) => res.writeHead(503).end();
  await chat();
  await sync();
  await backend().stop('SIGTERM');
  const database = new DatabaseSync(join(backend().dataDir, 'db', 'morlith.db'));
  database.exec(`UPDATE token_usage_reports SET created_at = datetime('now', '-14 days')`);
  database.close();

  await endAndRestart('SIGTERM');
  expect((await status()).reconciliation_required).toBe(true);
  // From here the test never calls sync: the exchange at the stop or the one at the next start has
  // to settle the report.
  channel.script = null;
  await endAndRestart('SIGTERM');
  await waitUntil(async () => (await status()).unacknowledged === 0);
  expect([channel.reports.size, (await status()).reconciliation_required]).toEqual([1, false]);
  await chat();
});

test('a key that replaces another can be used as soon as the company has heard that it arrived', async () => {
  const [key] = channel.state.keys;
  const next = { new_api_key: 'sk-next-def456', new_key_hint: 'def456', new_key_id: 'k2' };
  // The first answer offers the new key, which the backend takes over but holds blocked. About
  // three seconds later it exchanges again, now with an entry in key_acks, and the script lists
  // the key under its new hint without the new_ fields, which lifts the block.
  channel.script = ({ key_acks }, res) => {
    channel.state.keys = key_acks.length > 0 ? [{ ...key!, key_hint: 'def456' }] : [{ ...key!, ...next }];
    answerExchange(channel, res, {});
  };
  expect(await sync()).toMatchObject({ key_hint: 'def456', quota: { blocked: true } });
  await waitUntil(async () => !(await status()).quota.blocked);
});

test('answers without news leave the model gateway alone', async () => {
  await chat();
  for (let i = 0; i < 100; i++) {
    // The balance differs in every answer, yet that alone must not count as a changed
    // configuration.
    channel.state.keys[0]!.balance_available++;
    await sync();
  }
  await chat();
  expect(backend().output()).not.toContain('配置已变更');
});

test('the brand follows the company server, but for an image that is no good', async () => {
  const icon = png();
  const sha256 = createHash('sha256').update(icon).digest('hex');
  company.images['/branding/icon.png'] = icon;
  channel.beside = { brand_name: 'Acme', brand_icon: { url: '/branding/icon.png', sha256 } };
  const iconUrl = `/api/branding/asset/icon?v=${sha256}`;
  await sync();
  await waitUntil(async () => (await backend().json('/api/branding')).iconUrl === iconUrl);

  company.images['/branding/icon.png'] = Buffer.from('no picture');
  channel.beside = {
    brand_name: 'Acme 2',
    brand_icon: { url: '/branding/icon.png', sha256: '0'.repeat(64) },
  };
  await sync();
  // The refusal in the log shows that the bad image has been dealt with; only then does an
  // unchanged iconUrl prove anything.
  await waitUntil(() => backend().output().includes('INVALID'));
  expect(await backend().json('/api/branding')).toMatchObject({ title: 'Acme 2', iconUrl });
});

test('a member who is replaced reports a last time, and leaves nothing behind', async () => {
  channel.beside = { brand_name: 'Acme' };
  // The model says a little and then stalls for a minute, so the call is still running when the
  // member is replaced.
  model.answerAlways([{ text: 'Let me think' }, { wait: 60_000 }]);
  const events = await backend().events();
  await say(backend(), 'agent-001', 'Hello');
  await events.next('agent_progress', event => event.type === 'segments');
  await post('/api/company/member', { ...MEMBER, member_id: 'member-2', server_url: company.url });
  // Needs no waiting: the join ends only after the previous member's last exchange, which counts
  // the interrupted call as far as it has come.
  expect(channel.reports.size).toBe(1);
  expect((await backend().json('/api/token/status')).token).toMatchObject({
    bound: false,
    models: [],
    unacknowledged: 0,
  });
  expect(await backend().json('/api/branding')).toMatchObject({ title: 'Vantrel' });
  const files = ['config/token-channel.json', 'config/models.json'];
  const stored = files.map(file => readFileSync(join(backend().dataDir, file), 'utf8')).join();
  expect(stored).not.toMatch(/sk-official|Price": \d/);
});
