/*
 * Exercises the settings routes of a running backend and checks the answers as well as the
 * `app.json` they leave on disk. The tests share that backend, so adapters and language carry over
 * from one to the next; the test of the built-in runtime, for instance, starts from the list that
 * an earlier one left. A refused request is followed by a look at the file, to show that no part
 * of it was stored.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

/**
 * Also serves as the home folder of the backend, so the test of identities can write below
 * `.openclaw` there and the backend finds it.
 */
const HOME = process.env.VANTREL_DATA_DIR!;
let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend({ env: { HOME } });
});
afterAll(() => backend[Symbol.asyncDispose]());

/**
 * Reads the file anew at each call, so it shows what was really written and not what the backend
 * holds in memory.
 */
const stored = () => JSON.parse(readFileSync(join(backend.dataDir, 'config', 'app.json'), 'utf8'));
const post = async (path: string, body: object, method = 'POST') => {
  const response = await backend.request(path, { method, body });
  return [response.status, await response.json()];
};

const crewai = { type: 'crewai', name: 'CrewAI', enabled: true };
const far = { type: 'hermes', name: 'far', url: 'wss://far.example' };

test('keeps adapter tokens to itself', async () => {
  const save = (adapters: unknown) => post('/api/config/adapters', { adapters });
  expect(await save([crewai, { ...far, token: 'secret' }])).toEqual([200, { success: true }]);
  const { adapters } = await backend.json('/api/config');
  // The mask replaces the token while the other fields come back as sent.
  expect(adapters[1]).toEqual({ ...far, token: '********' });

  // As the screen received it, and with a new entry that carries the mask of another.
  const events = await backend.events();
  // A mask sent back stands for the token already stored under that name. `renamed` shares type
  // and address with `far` but has no token of its own, so it ends up empty: it neither inherits
  // `secret` nor stores the asterisks.
  expect(await save([...adapters, { ...far, name: 'renamed', token: '********' }])).toEqual([
    200,
    { success: true },
  ]);
  expect(stored().adapters).toEqual([
    crewai,
    { ...far, token: 'secret' },
    { ...far, name: 'renamed', token: '' },
  ]);
  // The event masks the token as well. An empty token stays empty, so a page can tell that none is
  // set.
  expect((await events.next('adapter_updated')).adapters).toEqual([
    crewai,
    { ...far, token: '********' },
    { ...far, name: 'renamed', token: '' },
  ]);
});

test('an empty change leaves the built-in runtime', async () => {
  await post('/api/config/adapters', { adapters: [crewai, far] });
  // A body without `adapters` changes nothing, whereas the empty list below removes `far` and
  // still leaves the built-in entry.
  expect(await post('/api/config/adapters', {})).toEqual([200, { success: true }]);
  expect(stored().adapters).toEqual([crewai, expect.objectContaining(far)]);
  await post('/api/config/adapters', { adapters: [] });
  expect(stored().adapters).toEqual([crewai]);
  expect((await backend.json('/health')).adapters).toEqual(['CrewAI']);
});

test('refuses a list with an invalid adapter, whole', async () => {
  const before = stored();
  // The first entry is valid, the second has an unknown type. All are checked before saving, so
  // the valid one isn't stored either.
  expect(
    await post('/api/config/adapters', {
      adapters: [crewai, { name: 'x', type: 'opencode', url: 'ws://x' }],
    }),
  ).toEqual([
    400,
    {
      success: false,
      error: 'Invalid adapter configuration',
      details: [{ field: 'type', message: '适配器类型必须是openclaw、hermes、deerflow或crewai' }],
    },
  ]);
  expect(stored()).toEqual(before);
});

test('tests the built-in runtime, also one that was removed, and no other', async () => {
  const check = (type: string) => post('/api/adapter/test', { type });
  // The message tells the two cases apart: a runtime that is running is found healthy, while after
  // the reset, which takes it out of `/health`, the same test has to connect it first.
  expect(await check('crewai')).toEqual([200, { success: true, message: 'CrewAI service is healthy' }]);
  expect(await post('/api/adapter/reset-credentials', { type: 'crewai' })).toEqual([
    200,
    { success: true, message: 'Credentials reset. You can reconnect now' },
  ]);
  expect(await backend.json('/health')).toMatchObject({ adapters: [] });
  expect(await check('crewai')).toEqual([200, { success: true, message: 'Connected!' }]);
  // The stored list has no hermes entry by now, so this type counts as disabled.
  expect(await check('hermes')).toEqual([
    400,
    { success: false, message: 'Adapter type is disabled: hermes' },
  ]);
});

test('forgets the identity of its adapters alone, not that of the program that they reach', async () => {
  const identity = join(HOME, '.openclaw', 'identity');
  mkdirSync(join(identity, 'far'), { recursive: true });
  // The empty folder name puts one file directly into `identity`, where the program itself keeps
  // its own, and the other into the folder named after the adapter `far`.
  for (const folder of ['', 'far']) writeFileSync(join(identity, folder, 'device.json'), '{}');
  await post('/api/config/adapters', { adapters: [crewai, { ...far, type: 'openclaw' }] });
  expect(await post('/api/adapter/reset-credentials', { type: 'openclaw' })).toMatchObject([200, {}]);
  // Just the adapter's folder is emptied; the folder itself and the file beside it remain.
  expect([readdirSync(identity), readdirSync(join(identity, 'far'))]).toEqual([['device.json', 'far'], []]);
});

test('keeps the language and the closed guide', async () => {
  expect(await post('/api/config/locale', { locale: 'fr-FR' })).toEqual([
    400,
    { success: false, message: 'invalid locale' },
  ]);
  expect(await post('/api/config/locale', { locale: 'zh-CN' })).toEqual([
    200,
    { success: true, locale: 'zh-CN' },
  ]);
  expect(await backend.json('/api/config/setup-never-show')).toEqual({ setupNeverShow: false });
  // An empty body already means "never show"; only an explicit false would undo it.
  await post('/api/config/setup-never-show', {});
  expect(await backend.json('/api/config/setup-never-show')).toEqual({ setupNeverShow: true });
  expect(stored()).toMatchObject({ locale: 'zh-CN', setupNeverShow: true });
});

test('stores what the menu of the page chooses, and nothing else', async () => {
  const choose = (body: object) => post('/api/config', body, 'PATCH');
  const refused = (message: string) => [400, { success: false, message }];
  await choose({ theme: 'system', features: { lightApp: true } });
  // Names one feature only; `lightApp` from the call before must survive, so features are merged
  // key by key.
  await choose({ accentColor: 'rose', features: { businessMap: true } });
  const chosen = { theme: 'system', accentColor: 'rose', features: { lightApp: true, businessMap: true } };
  expect(stored()).toMatchObject(chosen);

  expect(await choose({ theme: 'pink' })).toEqual(refused('invalid theme'));
  // The theme alone would be valid. The bad feature must stop the whole request, or `dark` would
  // show up in the file below.
  expect(await choose({ theme: 'dark', features: { businessMap: 'yes' } })).toEqual(
    refused('invalid features'),
  );
  expect(await choose({ helpUrl: 'http://evil.test' })).toEqual(refused('"helpUrl" can\'t be chosen here'));
  // Every plain object inherits `constructor`, so a careless lookup in a table of allowed settings
  // would find it and let it pass.
  expect((await choose({ constructor: 1 }))[0]).toBe(400);
  expect(stored()).toMatchObject(chosen);
});

test('speaks the language that the page speaks', async () => {
  // Uses the message of a reset as a probe, since it is translated when the answer is made.
  const answer = async () =>
    (await backend.json('/api/adapter/reset-credentials', { body: { type: 'crewai' } })).message;
  await post('/api/config/locale', { locale: 'zh-CN' });
  expect(await answer()).toContain('凭据已重置');
  await post('/api/config/locale', { locale: 'system' });
  expect(await answer()).toContain('Credentials reset');
  // Under `system` the language follows the header of the page that opens the event stream. The
  // stream never ends by itself, so its body is cancelled at once.
  const openPage = async (languages: string) => {
    const page = await backend.request('/api/events', { headers: { 'accept-language': languages } });
    await page.body?.cancel();
  };
  // `zh-TW` isn't the stored locale `zh-CN`, yet must lead to Chinese too.
  await openPage('zh-TW,zh;q=0.9');
  expect(await answer()).toContain('凭据已重置');
  await openPage('en-GB');
  expect(await answer()).toContain('Credentials reset');
});
