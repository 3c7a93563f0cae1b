/*
 * Plays all sides of the browser that an agent controls: the agent through its tools, and the
 * window and its user through HTTP calls. A tool call is announced by an event with a `reqId`, the
 * window fetches the operation and responds, and then the tool call returns. So the tests start a
 * tool call without awaiting it, play the window, and await the call afterwards. The server runs
 * in this very process, which lets tests broadcast events and listen to the console. The events of
 * all tests end up in one list, which is why the helpers filter by the current chat.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { agentTools } from '../../../testing/agentTools.ts';
import { type LiveEvents, openLiveEvents } from '../../../testing/liveEvents.ts';
import { PATIENCE } from '../../../testing/patience.ts';
import { createApp } from '../../app.ts';
import { CONFIG_DIR, DATA_DIR } from '../../config.ts';
import { broadcast } from '../../events/sse.ts';
import { endDeletedBrowsers } from '../../services/browser/index.ts';

let server: Server;
let url: string;
let events: LiveEvents;
let chat: string;
let chats = 0;
const agent = agentTools();
beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is known once the server listens.
  server = createApp().listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  events = await openLiveEvents(url);
});
afterAll(() => {
  events.close();
  server.close();
});
// Snapshots, permissions and a takeover belong to a chat, so a new id keeps a test free of what
// the one before has left.
beforeEach(() => {
  chat = `p2p-CrewAI:ann${++chats}`;
});

/** What the window of the chat says to the backend. */
async function tell(path: string, body?: object, method = 'POST'): Promise<any> {
  // The id contains a colon and becomes a part of the path, so it is encoded.
  const answer = await fetch(`${url}/api/agent-browser/${encodeURIComponent(chat)}/${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  });
  // A refusal becomes a pair such as `[404, 'NOT_FOUND']`, so a test can compare it in one line.
  const told: any = await answer.json();
  return answer.ok ? told : [answer.status, told.error.code];
}
const next = (event: string) => events.next(event, ({ chatSessionId }) => chatSessionId === chat);
const countOf = (event: string) => events.of(event).filter(data => data.chatSessionId === chat).length;

/** What the agent of the chat does. */
const use = async (tool: string, args: object = {}, more: object = {}) => {
  // The agent's id is what follows the prefix: `p2p-CrewAI:ann1` gives `ann1`. Chats without that
  // prefix can't be used with this helper.
  const toolMeta = { agentId: chat.slice('p2p-CrewAI:'.length), chatSessionId: chat };
  const text = await agent.call(`agent_browser_${tool}`, args, { toolMeta, ...more });
  // Successes come as JSON and failures as a sentence, which is handed on as it is.
  return text.startsWith('{') ? JSON.parse(text) : text;
};
const act = (action: object, more?: object) => use('act', { action_json: JSON.stringify(action) }, more);

/** The newest request that the window was told of, with all that it is about. */
async function take(): Promise<any> {
  // Waits for exactly one request more than were taken in this chat. Two that arrive before either
  // is taken would never match, so they have to be taken one by one.
  const handled = taken.get(chat) ?? 0;
  taken.set(chat, handled + 1);
  await vi.waitFor(() => expect(countOf('agent_browser_request')).toBe(handled + 1), PATIENCE);
  const { reqId, payload } = events.of('agent_browser_request').findLast(data => data.chatSessionId === chat);
  return { reqId, payload, ...(await tell(`operation/${reqId}`)) };
}
const taken = new Map<string, number>();
/**
 * Plays the window for one request. It waits for the request itself, so the tool call must have
 * been started before, and not awaited.
 */
const answer = async (result: object, asked?: object) => {
  const { reqId, ...operation } = await take();
  if (asked) expect(operation).toMatchObject(asked);
  return tell('respond', { reqId, ok: true, result });
};

const element = (i: number, more: object) => ({
  i,
  tag: 'button',
  type: '',
  text: '',
  fingerprint: `f${i}`,
  ...more,
});
/**
 * One element for each rule: a plain tab, a sensitive button with a value, a field for a password
 * and a hidden one for files. The tests take their refs apart in this order.
 */
const ELEMENTS = [
  element(0, { text: 'Details', role: 'tab', selected: true, pressed: false }),
  element(1, {
    text: 'Place order',
    in: 'Cart 17, 2 tents',
    type: 'submit',
    sensitive: true,
    value: 'secret',
  }),
  element(2, { tag: 'input', type: 'password', credential: true }),
  element(3, { tag: 'input', type: 'file', hidden: true, uploadOnly: true }),
];

/** Opens the shop and looks at it; answers the refs by their order. */
async function openShop(): Promise<string[]> {
  // Without a navigation id, `manual` stands for a page that no agent has opened.
  await tell('ready', { url: 'https://shop.test/cart', manual: true });
  const looking = use('snapshot');
  await answer({ url: 'https://shop.test/cart?token=1', title: 'Cart', version: '1', elements: ELEMENTS });
  return (await looking).elements.map(({ ref }: any) => ref);
}

test('an agent opens a page, looks at it and clicks, through the window of its chat', async () => {
  const opening = use('open', { url: 'https://shop.test/cart?token=1' });
  const { navigationId, url: shown } = await next('agent_browser_open');
  // The event leaves out the query, which may hold secrets.
  expect(shown).toBe('https://shop.test/cart');
  const navigation = `navigation/${navigationId}/take`;
  expect(await tell(navigation)).toEqual({ url: 'https://shop.test/cart?token=1' });
  // The full address is handed out once, so asking again finds nothing.
  expect(await tell(navigation)).toEqual([404, 'NOT_FOUND']);
  // A page that belongs to another navigation must not complete this one.
  expect(await tell('ready', { url: shown, navigationId: 'older' })).toEqual({ accepted: false });
  expect(await tell('ready', { url: shown, navigationId })).toEqual({ accepted: true });
  expect(await opening).toEqual({ opened: true, url: 'https://shop.test/cart' });
  // A page is open, but without a snapshot there is nothing to read from yet.
  expect(await use('read', { target: 'page' })).toMatch(/^Browser read failed \[SNAPSHOT_REQUIRED\]: /);

  const looking = use('snapshot', { text: 'order' });
  const page = { url: `${shown}?token=1`, title: 'Cart', version: '7', elements: ELEMENTS };
  await answer(page, { kind: 'snapshot', text: 'order' });
  const { elements, ...rest } = await looking;
  expect(rest).toEqual({ url: shown, title: 'Cart', version: '7' });
  const ref = expect.any(String);
  // The whole element is compared, so the value `secret`, the index and the fingerprint must not
  // show up. `pressed` was false and is left out, while `selected` was true and stays.
  expect(elements.slice(0, 2)).toEqual([
    { ref, tag: 'button', type: '', role: 'tab', text: 'Details', selected: true },
    {
      ref,
      tag: 'button',
      type: 'submit',
      role: '',
      text: 'Place order',
      in: 'Cart 17, 2 tents',
      sensitive: true,
    },
  ]);

  const clicking = act({ action: 'click', ref: elements[1].ref });
  // The ref is turned into the index, along with the address and fingerprint by which the window
  // can tell that it still has the same element.
  const guards = { index: 1, expectedUrl: shown, expectedFingerprint: 'f1' };
  await answer({ done: true, cookie: 'a=1' }, { kind: 'act', action: { action: 'click', ...guards } });
  // The window also sent a cookie, which isn't passed on to the agent.
  expect(await clicking).toEqual({ done: true });
  // The fingerprint reaches the window when it fetches the operation, and isn't in the event.
  expect(JSON.stringify(events.of('agent_browser_request'))).not.toMatch(/"f1"|confirmationToken|token=1/);
});

test('an open tells why a page can’t be shown, or that nobody is there to show it', async () => {
  const opening = use('open', { url: 'https://none.test/' });
  const { navigationId } = await next('agent_browser_open');
  // An error with the right navigation id ends the waiting at once.
  await tell('ready', { navigationId, error: 'ERR_NAME_NOT_RESOLVED' });
  expect(await opening).toBe(
    'Browser open failed [NAVIGATION_FAILED]: The page couldn’t be loaded: ERR_NAME_NOT_RESOLVED',
  );
  expect(await use('snapshot')).toMatch(/\[HOST_NOT_READY\]/);
  // A page may take longer than a window that isn't there.
  const slowChat = `${chat}-slow`;
  chat = slowChat;
  const slow = use('open', { url: 'https://slow.test/' });
  const { navigationId: slowId } = await next('agent_browser_open');
  // By taking the address the window shows that it exists, and from then on the page may take its
  // time.
  await tell(`navigation/${slowId}/take`);
  chat = 'p2p-bob';
  // Called directly, since `use` expects the longer prefix. Nobody takes this navigation, so it
  // fails while the slow one, which began earlier, still waits.
  const failed = await agent.call(
    'agent_browser_open',
    { url: 'https://a.test' },
    {
      toolMeta: { agentId: 'bob', chatSessionId: chat },
    },
  );
  expect(failed).toBe(
    'Browser open failed [HOST_NOT_READY]: The window of the browser isn’t ready. Is the chat open in the desktop application?',
  );
  chat = slowChat;
  await tell('ready', { url: 'https://slow.test/', navigationId: slowId });
  expect(await slow).toMatchObject({ opened: true });
});

test('agents reach the browser of their own chat alone', async () => {
  const open = (toolMeta: object) =>
    agent.call('agent_browser_open', { url: 'https://a.test' }, { toolMeta } as object);
  expect(await open({ agentId: 'ann' })).toMatch(
    /^Browser open failed \[ERROR\]: No controlled chat browser/,
  );
  // In turn: the chat of another agent, an agent's own chat claimed for a crew, the chat of
  // another crew, and an id that names nobody.
  for (const toolMeta of [
    { agentId: 'ann', chatSessionId: 'p2p-bob' },
    { agentId: 'ann', chatSessionId: 'p2p-ann', crewId: 'c1' },
    { agentId: 'c1', chatSessionId: 'crew-c2', crewId: 'c1' },
    { agentId: 'ann', chatSessionId: 'p2p-_' },
  ]) {
    expect(await open(toolMeta)).toMatch(/^Browser open failed \[INVALID_CHAT_SESSION\]/);
  }
});

test('what an agent may not do is refused before the page hears of it', async () => {
  const [tab, order, pin, file] = await openShop();
  mkdirSync(CONFIG_DIR, { recursive: true });
  const keys = join(CONFIG_DIR, 'models.json');
  // A link with a harmless name to the file with the keys. The upload below is refused, so it is
  // judged by where the path leads.
  const link = join(DATA_DIR, 'harmless.txt');
  writeFileSync(keys, '{}');
  symlinkSync(keys, link);
  const upload = (...files: unknown[]) => ({ action: 'upload', ref: file, files });
  // What is tried and the code of the refusal. Among them are a ref that no snapshot gave out, an
  // address without a host, and a folder in place of a file.
  const refused: [object, string][] = [
    [{ action: 'drag', ref: tab }, 'INVALID_ACTION'],
    [{ action: 'click', index: 0 }, 'INVALID_ACTION'],
    [{ action: 'click', ref: 'old' }, 'STALE_ELEMENT'],
    [{ action: 'click', ref: file }, 'INVALID_ACTION'],
    [{ action: 'type', ref: pin, text: '1234' }, 'CREDENTIALS_FORBIDDEN'],
    [{ action: 'type', ref: order, text: 'x'.repeat(10_001) }, 'INVALID_ACTION'],
    [{ action: 'navigate', url: 'file:///etc/passwd' }, 'INVALID_URL'],
    [{ action: 'navigate', url: '/next' }, 'INVALID_URL'],
    [upload(), 'INVALID_ACTION'],
    [upload('notes.txt'), 'UPLOAD_PATH_NOT_ABSOLUTE'],
    [upload('/none/notes.txt'), 'UPLOAD_FILE_NOT_FOUND'],
    [upload(tmpdir()), 'UPLOAD_FILE_NOT_REGULAR'],
    [upload(process.execPath, process.execPath), 'INVALID_ACTION'],
    [upload(link), 'FILE_IS_SECRET'],
  ];
  for (const [action, code] of refused) {
    // The action stands on both sides, so that a failure shows which one it was.
    expect([action, await act(action)]).toEqual([action, expect.stringContaining(`[${code}]`)]);
  }
  expect(await use('read', { target: 'element', ref: pin })).toContain('[READ_FORBIDDEN]');
  expect(await use('wait', { condition: 'text', text: '  ' })).toContain('[INVALID_ACTION]');
  expect(await use('act', { action_json: '{' })).toMatch(
    /\[INVALID_ARGUMENT\]: action_json must be valid JSON/,
  );
  // That one is the snapshot taken by `openShop`. None of the refused actions has reached the
  // window.
  expect(countOf('agent_browser_request')).toBe(1);
});

test('the user decides about what agents send and upload', async () => {
  // The audit is written to the console, and is read from there at the end.
  const log = vi.spyOn(console, 'log');
  const decide = (permission: string, mode: string) => tell('permissions', { permission, mode }, 'PUT');
  expect((await tell('permissions', undefined, 'GET')).permissions).toHaveLength(10);
  expect(await decide('camera', 'ask')).toEqual([400, 'INVALID_PERMISSION']);
  expect(await decide('upload', 'prompt')).toEqual([400, 'INVALID_PERMISSION_MODE']);
  await decide('upload', 'deny');
  await decide('sensitive', 'ask');
  const stored = JSON.parse(readFileSync(join(CONFIG_DIR, 'app.json'), 'utf8'));
  // Only what the user has decided is stored, for this chat. The other permissions keep their
  // defaults.
  expect(stored.agentBrowserPermissions[chat]).toEqual({ upload: 'deny', sensitive: 'ask' });

  const [, order, , file] = await openShop();
  expect(await act({ action: 'upload', ref: file, files: [process.execPath] })).toContain(
    '[PERMISSION_DENIED]',
  );
  expect(await next('agent_browser_notice')).toMatchObject({
    code: 'PERMISSION_DENIED',
    permission: 'upload',
  });

  // Both clicks need the user's word, as the button is sensitive and that permission is set to
  // `ask`. The first is approved below and the second isn't.
  const clicks = [true, false].map(() => act({ action: 'click', ref: order }));
  const { reqId, ...question } = await next('agent_browser_confirm');
  // The question names the surroundings too, so the user can tell this button from others with the
  // same text.
  expect(question).toMatchObject({
    action: 'click',
    target: 'Place order, in: Cart 17, 2 tents',
    version: '1',
  });
  // A wait needn't wait for that.
  const waiting = use('wait', { condition: 'stability' });
  // The agent gave no times, so these are the defaults.
  await answer({ matched: true }, { kind: 'wait', timeout_ms: 10_000, stable_ms: 500 });
  expect(await waiting).toEqual({ matched: true, timed_out: false });
  await tell('confirm', { reqId, approved: true });
  // With the approval comes a token, and the version ties the click to the page that the user was
  // asked about.
  await answer({ done: true }, { action: { expectedVersion: '1', confirmationToken: expect.any(String) } });
  expect(await clicks[0]).toEqual({ done: true });
  await vi.waitFor(() => expect(countOf('agent_browser_confirm')).toBe(2), PATIENCE);
  const second = events.of('agent_browser_confirm').at(-1).reqId;
  // The text `'true'` is no approval: it has to be the boolean.
  await tell('confirm', { reqId: second, approved: 'true' });
  expect(await clicks[1]).toContain('[CONFIRMATION_DENIED]');
  // A question can be answered once, so changing one's mind afterwards does nothing.
  expect(await tell('confirm', { reqId: second, approved: true })).toEqual([410, 'CONFIRMATION_EXPIRED']);
  const audits = log.mock.calls
    .filter(([tag]) => tag === '[AgentBrowserAudit]')
    .map(([, line]) => JSON.parse(line));
  // One line for each of the three attempts, whether refused by a setting, carried out or denied
  // by the user. The snapshot and the wait aren't in there, and of the address only the origin is.
  expect(audits).toMatchObject([
    { permission: 'upload', mode: 'deny', outcome: 'rejected', code: 'PERMISSION_DENIED', fileCount: 1 },
    { permission: 'sensitive', mode: 'ask', outcome: 'completed', code: '', origin: 'https://shop.test' },
    { permission: 'sensitive', mode: 'ask', outcome: 'rejected', code: 'CONFIRMATION_DENIED' },
  ]);
  log.mockRestore();
});

test('what runs ends when the user takes over, the page goes or the agent is stopped', async () => {
  const [tab] = await openShop();
  const reading = use('read', { target: 'page' });
  // Taken first, so that the takeover interrupts something that the window is already busy with.
  const { reqId } = await take();
  expect(await tell('takeover', { active: true })).toEqual({ takeover: true });
  expect(await reading).toContain('[USER_TAKEOVER]');
  expect((await next('agent_browser_cancel')).reqId).toBe(reqId);
  // The operation was over when the user took over, so a late answer finds nothing to belong to.
  expect(await tell('respond', { reqId, ok: true })).toEqual([404, 'NOT_FOUND']);
  expect(await use('snapshot')).toContain('[USER_TAKEOVER]');

  // Whoever had taken over is gone with the window.
  await tell('disconnect');
  await tell('ready', { url: 'https://shop.test/cart', manual: true });
  const late = use('snapshot');
  const { reqId: lateId } = await take();
  // The page moves after the window has fetched the operation, so the answer below describes a
  // page that is gone.
  await tell('invalidate', { reason: 'moved' });
  await tell('respond', { reqId: lateId, ok: true, result: { version: '2', elements: [] } });
  expect(await late).toContain('[STALE_SNAPSHOT]');
  // Asked for anew, it is about the page that is there now.
  const newer = use('snapshot');
  const { reqId: newerId } = await take();
  await tell('invalidate', { reason: 'moved' });
  // Fetching the operation once more after the move is what makes the same kind of answer count.
  await tell(`operation/${newerId}`);
  await tell('respond', { reqId: newerId, ok: true, result: { version: '3', elements: [] } });
  expect(await newer).toMatchObject({ version: '3' });
  await tell('invalidate', { reason: 'moved' });
  // The refs go with the page that they were given for, so a new snapshot has to come first.
  expect(await act({ action: 'click', ref: tab })).toContain('[SNAPSHOT_REQUIRED]');

  const stop = new AbortController();
  const stopped = use('snapshot', {}, { signal: stop.signal });
  await take();
  // Stopping the agent ends its call although the window never responds.
  stop.abort();
  expect(await stopped).toContain('[ABORTED]');
  const failing = use('snapshot');
  // The code `lower` isn't passed on. The general one takes its place, and the message stays.
  await tell('respond', { reqId: (await take()).reqId, error: 'gone', errorCode: 'lower' });
  expect(await failing).toBe('Browser snapshot failed [EXECUTION_FAILED]: gone');
});

test('a browser goes with its agent, and what the user had allowed there too', async () => {
  // Listens for deleted agents until the function that it returns is called, at the end of the
  // test.
  const stop = endDeletedBrowsers();
  await tell('permissions', { permission: 'upload', mode: 'deny' }, 'PUT');
  await tell('ready', { url: 'https://shop.test/', manual: true });
  const pureId = chat.slice('p2p-CrewAI:'.length);
  broadcast('agent_deleted', { id: pureId, pureId });
  await next('agent_browser_end');
  // The window had reported ready before, and is now as unknown as if it had never done so.
  expect(await tell('takeover', { active: true })).toEqual([409, 'HOST_NOT_READY']);
  const { permissions } = await tell('permissions', undefined, 'GET');
  // All ten with their defaults: `upload` had been set to `deny` and is back at `ask`.
  expect(permissions.map(({ id, mode }: any) => `${id} ${mode}`)).toEqual([
    'media ask',
    'geolocation ask',
    'notifications allow',
    'clipboard-read ask',
    'clipboard-sanitized-write allow',
    'fullscreen allow',
    'display-capture ask',
    'download allow',
    'upload ask',
    'sensitive allow',
  ]);
  stop();
});
