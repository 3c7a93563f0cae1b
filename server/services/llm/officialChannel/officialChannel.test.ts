/*
 * Drives the channel through its exported functions against a real database and real files, with
 * canned replies in place of the company server. A typical test binds a key, opens and finishes
 * attempts through officialBooks, exchanges heartbeats and then looks at the status, the payload
 * or the refusal code. Database and files are shared by the tests, so the channel is forgotten
 * before each one, and a test that needs a key has to bind it first.
 */
import { readFileSync, statSync } from 'node:fs';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { initDb, queryAll, queryRun } from '../../../models/db.ts';
import type { OfficialContext } from '../../../runtime/llm/types.ts';
import { CHANNEL_FILE, loadModels, MODELS_FILE, saveModels } from '../../../storage/models/index.ts';
import { officialBooks } from './books.ts';
import { retryDelay } from './heartbeat.ts';
import {
  applyHeartbeat,
  bindKey,
  createHeartbeatPayload,
  forgetChannel,
  getStatus,
  hasPendingBatch,
  recoverInterruptedAttempts,
} from './index.ts';
import { pointsOf } from './quota.ts';

/**
 * The last six characters are the hint that CONTEXT and reply() use, so the three must change
 * together.
 */
const KEY = 'sk-official-abc123';
const MODEL = { model: 'fine', endpoint_id: 'ep-1', display_name: 'Fine', input_price: 2, output_price: 10 };
const CONTEXT: OfficialContext = {
  keyHint: 'abc123',
  billingModel: 'fine',
  endpointId: 'ep-1',
  inputPrice: 2,
  outputPrice: 10,
  blocked: false,
};

/**
 * `members` is spread last and can replace whole fields, even `keys`; `key` only adds to or
 * changes the single key record.
 */
const reply = (members: object = {}, key: object = {}) => ({
  protocol_version: 2,
  enabled: true,
  billing_status: 'active',
  models: [MODEL],
  keys: [{ key_hint: 'abc123', balance_available: 100, ...key }],
  ...members,
});
const bind = (members?: object, key?: object) => bindKey(KEY, async () => reply(members, key));

const begin = () => officialBooks.beginAttempt(CONTEXT, [{ role: 'user', content: 'Hello' }], []);
const finish = (id: string, tokens = 900, more: object = {}) =>
  officialBooks.finishAttempt(id, {
    status: 'done',
    usage: { prompt_tokens: tokens, completion_tokens: 300 },
    observedOutput: 0,
    error: null,
    accepted: true,
    ...more,
  });

/**
 * A call that is allowed leaves its attempt open, since nothing here finishes it.
 */
const whyRefused = (context: Partial<OfficialContext> = {}): string => {
  try {
    officialBooks.beginAttempt({ ...CONTEXT, ...context }, [], []);
    return 'allowed';
  } catch (error) {
    return (error as { code: string }).code;
  }
};

beforeAll(() => initDb());
beforeEach(async () => {
  // forgetChannel keeps official entries in the model list, merely closed. Saving a fresh list
  // afterwards removes them, so the order matters.
  forgetChannel();
  saveModels({ llms: [{ id: 'own', name: 'Own', model: 'm' }], activeLlmId: 'own' });
});

// The first row is (900 × 2 + 300 × 10) / 1000 = 4.8, rounded up to 5. A null price counts as 0,
// whereas a missing or negative one, or a result beyond the safe integers, makes the whole usage
// cost nothing.
test.each([
  [{ in: 2, out: 10 }, 5],
  [{ in: null, out: 10 }, 3],
  [{ input_price: 2, output_price: 10 }, 5],
  [{ in: 13, out: 1 }, 12],
  [{ out: 10 }, 0],
  [{ in: -1, out: 10 }, 0],
  [{ in: 1e300, out: 10 }, 0],
])('900 tokens in and 300 out at %j cost %i points', (price, points) => {
  expect(pointsOf(price, 900, 300)).toBe(points);
});

// Each row gives the expected code, then changes to the reply, to its key record and to the call.
// The row with both a disabled channel and a blocked key pins the order of the checks: the
// channel's reason wins.
test.each([
  ['official_context_missing', {}, {}, { keyHint: 'xxxxxx' }],
  ['official_context_missing', {}, {}, { endpointId: '' }],
  ['price_unavailable', {}, {}, { inputPrice: undefined }],
  ['allowed', {}, {}, { inputPrice: null }],
  ['disabled_by_company', { enabled: false }, { blocked: true }, {}],
  ['billing_suspended', { billing_status: 'overdue' }, {}, {}],
  ['employee_disabled', {}, { blocked: true, blocked_reason: 'employee_disabled' }, {}],
  ['key_unavailable', {}, { blocked: true }, {}],
  ['official_model_withdrawn', { models: [] }, {}, {}],
  ['key_expired', {}, { expires_at: '2020-01-01T00:00:00Z' }, {}],
  ['balance_exhausted', {}, { balance_available: 0 }, {}],
  ['daily_limit_reached', {}, { daily_limit: 5, daily_used: 5 }, {}],
  ['allowed', {}, { daily_limit: 0, daily_used: 5 }, {}],
])('says %s for %j, a key with %j and a call with %j', async (code, channel, key, context) => {
  await bind(channel, key);
  expect(whyRefused(context)).toBe(code);
});

test('counts what the company has not heard of, and reports each call once', async () => {
  await bind();
  const calls = [begin(), begin()];
  for (const id of calls) finish(id);
  // An attempt that wasn't accepted hands closeAttempt no billing figures, so it must not show up
  // in the quota or the report.
  finish(begin(), 900, { usage: null, accepted: false, status: 'error', error: new Error('refused') });
  finish(begin(), 900, { usage: null, status: 'error', error: new Error('broke off') });
  expect(getStatus().unacknowledged).toBe(1);
  // Calls that end before the next one begins are rounded up together: 9.6 points.
  expect(getStatus()).toMatchObject({ quota: { balance_available: 90, daily_used: 10 } });
  const { usage } = createHeartbeatPayload();
  expect(usage).toMatchObject([{ key_hint: 'abc123', model: 'fine', tokens_in: 1800, tokens_out: 600 }]);
  // The report is in flight after the first payload, so a second one must not carry it again.
  expect(createHeartbeatPayload().usage).toEqual([]);

  const results = usage.map(({ report_id }) => ({ report_id, status: 'accepted' }));
  expect(applyHeartbeat(reply({ report: { results } }))).toMatchObject({ ok: true, settled: 1 });
  // 'late' would normally count as a rejection, but settleReports skips a report that is already
  // acknowledged, so nothing is settled or reopened.
  expect(applyHeartbeat(reply({ report: { results: [{ ...results[0], status: 'late' }] } }))).toMatchObject({
    ok: true,
    settled: 0,
  });
  expect([hasPendingBatch(), getStatus().unacknowledged]).toEqual([false, 0]);
});

test('bills a call that a killed backend left open by what had arrived', async () => {
  await bind();
  officialBooks.saveObservedOutput(begin(), 70);
  recoverInterruptedAttempts();
  expect(createHeartbeatPayload().usage).toMatchObject([{ tokens_out: 70 }]);
  // It may have ended before the answer came.
  recoverInterruptedAttempts();
  expect(createHeartbeatPayload().usage).toMatchObject([{ tokens_out: 70 }]);
});

// A reply of another protocol version is not read for channel state, so its `enabled: false` has
// no effect. One with the right version and `success: false` does update the state, yet settles no
// reports. Even a good reply that names no report leaves it to be sent again.
test.each([
  [undefined, { enabled: true, token_unavailable: true }],
  [
    { protocol_version: 1, enabled: false },
    { enabled: true, token_unavailable: true },
  ],
  [reply({ success: false, enabled: false }), { enabled: false, token_unavailable: true }],
  [reply(), { enabled: true, token_unavailable: false }],
])('keeps its reports when the answer is %j', async (answer, status) => {
  await bind();
  finish(begin());
  createHeartbeatPayload();
  applyHeartbeat(answer);
  expect(getStatus()).toMatchObject({ ...status, confirmed: true, unacknowledged: 1 });
  expect(hasPendingBatch()).toBe(true);
});

test('sends a rejected report again later and later', async () => {
  // The wait is 60 s × 2^attempts: 120 s after one attempt, 15,360 s after eight. Nine would give
  // 30,720 s, which is cut to the six-hour cap of 21,600 s.
  expect([1, 3, 8, 9, 50].map(attempts => retryDelay(attempts) / 1000)).toEqual([
    120, 480, 15_360, 21_600, 21_600,
  ]);
  await bind();
  finish(begin());
  const results = createHeartbeatPayload().usage.map(({ report_id }) => ({ report_id, status: 'bad' }));
  expect(applyHeartbeat(reply({ report: { results } }))).toMatchObject({ ok: true, settled: 1 });
  expect(hasPendingBatch()).toBe(false);
  // Moving the retry time into the past stands in for waiting.
  queryRun(`UPDATE token_usage_reports SET next_retry_at = '2020-01-01T00:00:00.000Z'`);
  expect(hasPendingBatch()).toBe(true);
});

const age = (time: string) =>
  queryRun(`UPDATE token_usage_reports SET created_at = datetime('now', ?)`, [time]);

test('reports that never arrived go out however old they are, and the answer lets the key be used again', async () => {
  await bind();
  finish(begin());
  // `failure && reply(failure)` passes undefined through as no answer at all. None of the three
  // rounds gets as far as noteArrival, so the report still counts as never arrived.
  for (const failure of [undefined, { success: false }, undefined]) {
    createHeartbeatPayload();
    applyHeartbeat(failure && reply(failure));
  }
  age('-143 hours');
  expect(whyRefused()).toBe('allowed');
  age('-14 days');
  expect([whyRefused(), getStatus().reconciliation_required]).toEqual(['reconciliation_required', true]);
  // Though the key is stopped, the report must still go out, as only an answer can free the key.
  expect(hasPendingBatch()).toBe(true);
  const { usage } = createHeartbeatPayload();
  expect(usage).toHaveLength(1);
  // It has arrived now, and has the same time to be confirmed as any other.
  applyHeartbeat(reply());
  expect(whyRefused()).toBe('allowed');
});

test('stops a key whose report arrived and wasn’t confirmed for six days, until the company has looked at it', async () => {
  await bind();
  finish(begin());
  const [report] = createHeartbeatPayload().usage;
  // A good reply without results marks the report as arrived but leaves it unconfirmed. Six days
  // are 144 hours, so 143 and 145 lie on either side of the limit.
  applyHeartbeat(reply());
  age('-143 hours');
  expect(whyRefused()).toBe('allowed');
  age('-145 hours');
  expect([whyRefused(), getStatus().reconciliation_required]).toEqual(['reconciliation_required', true]);
  expect(createHeartbeatPayload().usage).toEqual([]);
  // 'duplicate' counts as accepted, which acknowledges the report and frees the key although it
  // was no longer being sent.
  applyHeartbeat(reply({ report: { results: [{ ...report, status: 'duplicate' }] } }));
  expect(whyRefused()).toBe('allowed');
});

test('what was used of a daily quota counts on its day alone', async () => {
  await bind({}, { daily_limit: 5, daily_used: 5 });
  expect(whyRefused()).toBe('daily_limit_reached');
  // Only Date is faked, so promises and real timers keep working. A day later the told figure no
  // longer belongs to today, and quotaFor counts it as 0.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 24 * 60 * 60_000 });
  expect([whyRefused(), getStatus().quota?.daily_used]).toEqual(['allowed', 0]);
  vi.useRealTimers();
});

test('takes a replacement key over, and tells the company until it knows', async () => {
  await bind();
  const rotation = { new_api_key: 'sk-next-def456', new_key_hint: 'def456', new_key_id: 'k2' };
  applyHeartbeat(reply({}, rotation));
  const { mtimeMs } = statSync(CHANNEL_FILE);
  // The same key sent twice keeps its installedAt, so the file has nothing new and must not be
  // written.
  applyHeartbeat(reply({}, rotation));
  expect(statSync(CHANNEL_FILE).mtimeMs).toBe(mtimeMs);
  expect(createHeartbeatPayload()).toMatchObject({
    installed_key_hints: ['def456', 'abc123'],
    key_acks: [{ key_id: 'k2', key_hint: 'def456' }],
  });
  applyHeartbeat(reply({ key_acks: [{ key_id: 'k2', status: 'accepted' }] }));
  // Building a payload calls expectAck for each key with an id, yet an ack that was accepted has
  // to stay closed.
  expect(createHeartbeatPayload().key_acks).toEqual([]);
  expect(getStatus().key_hint).toBe('def456');
  // Both keys begin with this prefix, so a match would mean that a key had leaked into the status,
  // the database row or the model list.
  expect(
    JSON.stringify([getStatus(), queryAll('SELECT * FROM token_channel_state'), loadModels()]),
  ).not.toMatch(/sk-/);
});

test('a key that the company does not know any more is blocked', async () => {
  await bind();
  // The key stays installed but has no record left, and quotaFor then falls back to a blocked one.
  applyHeartbeat(reply({ keys: [] }));
  expect([whyRefused(), getStatus().quota?.blocked]).toEqual(['key_unavailable', true]);
});

test('a key holds as long as the company says now', async () => {
  await bind({}, { expires_at: '2020-01-01T00:00:00Z' });
  // A reply that leaves out expires_at doesn't lift the old date; only a date or an explicit null
  // changes it.
  applyHeartbeat(reply());
  expect(whyRefused()).toBe('key_expired');
  applyHeartbeat(reply({}, { expires_at: '2100-01-01T00:00:00Z' }));
  expect(whyRefused()).toBe('allowed');
});

test('writes its files only when there is news', async () => {
  await bind();
  const times = () => [CHANNEL_FILE, MODELS_FILE].map(file => statSync(file).mtimeMs);
  const before = times();
  for (let day = 0; day < 100; day++) {
    // Balances, sync times and failed exchanges change with nearly every heartbeat, and must leave
    // both files untouched.
    applyHeartbeat(reply({ last_sync_at: `day ${day}` }, { balance_available: day, daily_used: day }));
    applyHeartbeat(null);
  }
  expect(times()).toEqual(before);
  expect(readFileSync(CHANNEL_FILE, 'utf8')).not.toContain('balance');
  applyHeartbeat(reply({ models: [{ ...MODEL, input_price: 3 }] }));
  expect(times().every((time, index) => time > before[index]!)).toBe(true);
});

test('keeps a withdrawn model in the list, closed', async () => {
  await bind();
  expect(loadModels()).toMatchObject({
    llms: [{ id: 'official:ep-1', keyHint: 'abc123', apiKey: '', officialBlocked: false }, { id: 'own' }],
    activeLlmId: 'own',
  });
  // Entry ids come from the endpoint, so a new endpoint makes a new entry. The old one stays
  // behind it, blocked, and the user's own models come last.
  applyHeartbeat(reply({ models: [{ ...MODEL, endpoint_id: 'ep-2' }] }));
  expect(loadModels().llms).toMatchObject([
    { id: 'official:ep-2', officialBlocked: false },
    { id: 'official:ep-1', officialBlocked: true, officialMissing: true },
    { id: 'own' },
  ]);
  forgetChannel();
  expect(loadModels().llms![0]).toMatchObject({ officialBlocked: true, keyHint: null });
  expect(getStatus()).toMatchObject({ bound: false, models: [], enabled: false });
});
