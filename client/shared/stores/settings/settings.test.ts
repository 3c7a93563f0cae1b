// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { PATIENCE } from '../../../../testing/patience.ts';
import { sseBus } from '../../live/liveEvents.ts';
import { useSettingsStore } from './index.ts';

let prefersDark: EventTarget & { matches: boolean };
/** What the backend answers by path; anything else is an error. */
let answers: Record<string, object>;

beforeEach(() => {
  prefersDark = Object.assign(new EventTarget(), { matches: false });
  answers = {};
  vi.stubGlobal('matchMedia', () => prefersDark);
  vi.stubGlobal('fetch', async (path: string) => {
    const answer = answers[path];
    if (answer instanceof Response) return answer;
    return answer ? Response.json(answer) : Response.json({ error: 'broken' }, { status: 400 });
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  setActivePinia(createPinia());
});

test('the theme "system" follows the platform, a chosen one does not', () => {
  const { setTheme, setAccent } = useSettingsStore();
  const { dataset } = document.documentElement;
  const switchPlatform = (isDark: boolean) => {
    prefersDark.matches = isDark;
    prefersDark.dispatchEvent(new Event('change'));
  };
  setTheme('system');
  setAccent('teal');
  switchPlatform(true);
  expect(dataset).toMatchObject({ theme: 'dark', accent: 'teal' });
  expect(JSON.parse(localStorage.getItem('vantrel-appearance')!)).toEqual({
    theme: 'system',
    accent: 'teal',
  });

  setTheme('light');
  setAccent('indigo');
  switchPlatform(false);
  switchPlatform(true);
  expect({ ...dataset }).toEqual({ theme: 'light' });
});

test('a user who wants no guide gets none, even when the settings cannot be read', async () => {
  answers['/api/config/setup-never-show'] = { setupNeverShow: true };
  const settings = useSettingsStore();
  settings.setTheme('dark');
  expect(settings.setupNeverShow).toBe(true);
  await settings.fetchAll();
  expect(settings).toMatchObject({ setupNeverShow: true, theme: 'dark', crews: [], crewaiConfig: null });
  expect(await settings.fetchMcpServers()).toBeNull();
});

test('a deleted agent leaves the list under both forms of its id', async () => {
  answers['/api/crewai/agents'] = {
    agents: [{ id: 'agent-001' }, { id: 'CrewAI:agent-001' }, { id: 'agent-002' }],
  };
  const settings = useSettingsStore();
  await settings.fetchCrewaiAgents();
  const event = 'event: agent_deleted\ndata: {"id":"CrewAI:agent-001","pureId":"agent-001"}\n\n';
  answers['/api/events'] = new Response(event);
  settings.connectSSE();
  const hear = vi.fn();
  sseBus.follow({ mcp_state: hear });
  sseBus.start();
  await vi.waitFor(() => expect(settings.crewaiAgents).toEqual([{ id: 'agent-002' }]), PATIENCE);
  sseBus.stop();
});

test('crews stay when they cannot be read again', async () => {
  const settings = useSettingsStore();
  answers['/api/crewai/crews'] = { crews: [{ id: 'crew-1' }] };
  await settings.fetchCrews();
  delete answers['/api/crewai/crews'];
  expect(await settings.fetchCrews()).toEqual([{ id: 'crew-1' }]);
});

test('news of a server is not undone by a list that was read before', async () => {
  const settings = useSettingsStore();
  const isLate = Promise.withResolvers<void>();
  const list = { servers: [{ id: 'files' }], states: { files: { status: 'starting' } } };
  answers['/api/events'] = new Response(
    'event: mcp_state\ndata: {"serverId":"files","state":{"status":"failed"}}\n\n',
  );
  vi.spyOn(Response.prototype, 'json').mockReturnValueOnce(isLate.promise.then(() => list));
  answers['/api/crewai/mcp/servers'] = list;
  const reading = settings.fetchMcpServers();
  settings.connectSSE();
  const hear = vi.fn();
  sseBus.follow({ mcp_state: hear });
  sseBus.start();
  await vi.waitFor(() => expect(hear).toHaveBeenCalled(), PATIENCE);
  isLate.resolve();
  await reading;
  await vi.waitFor(() => expect(settings.mcpStates).toEqual({ files: { status: 'failed' } }), PATIENCE);
  sseBus.stop();
});

test('a choice that could not be stored undoes itself alone', async () => {
  const settings = useSettingsStore();
  const answers: ((isStored: boolean) => void)[] = [];
  vi.stubGlobal('fetch', () => {
    const { promise, resolve } = Promise.withResolvers<Response>();
    answers.push(isStored => resolve(Response.json({}, { status: isStored ? 200 : 400 })));
    return promise;
  });
  const choices = [
    settings.chooseAccent('teal'),
    settings.chooseAccent('rose'),
    settings.chooseFeature('lightApp', true),
    settings.chooseFeature('businessMap', true),
  ];
  await vi.waitFor(() => expect(answers).toHaveLength(4), PATIENCE);
  const stored = [false, true, false, true];
  for (const [at, isStored] of stored.entries()) answers[at]!(isStored);
  expect((await Promise.allSettled(choices.slice(0, 3))).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'rejected',
  ]);
  expect(settings).toMatchObject({ accent: 'rose', features: { lightApp: false, businessMap: true } });

  const [first, second] = [settings.chooseAccent('teal'), settings.chooseAccent('indigo')];
  for (const refuse of answers.slice(-2)) refuse(false);
  await Promise.allSettled([first, second]);
  expect(settings.accent).toBe('rose');
});

test('what the user chooses is not undone by settings that were read before', async () => {
  const settings = useSettingsStore();
  const config = { theme: 'light', accentColor: 'rose', locale: 'en-US', features: { lightApp: true } };
  const isLate = Promise.withResolvers<void>();
  const isStored = Promise.withResolvers<void>();
  answers['/api/config'] = config;
  const json = vi.spyOn(Response.prototype, 'json');
  json.mockReturnValueOnce(isLate.promise.then(() => config));
  const reading = settings.fetchFeatures();
  // In a menu of the desktop shell,
  settings.setLocale('zh-CN');
  // and in that of the page.
  json.mockReturnValueOnce(isStored.promise.then(() => ({})));
  const storing = settings.chooseTheme('dark');
  isLate.resolve();
  await reading;
  const seen = () => [
    settings.theme,
    settings.accent,
    settings.locale,
    settings.isFeatureEnabled('lightApp'),
  ];
  expect(seen()).toEqual(['dark', 'rose', 'zh-CN', true]);
  await settings.fetchFeatures();
  expect(settings.theme).toBe('dark');
  isStored.resolve();
  await storing;
  // Another page has changed it since.
  await settings.fetchFeatures();
  expect(seen()).toEqual(['light', 'rose', 'en-US', true]);
});
