/*
 * Tests the backend from outside, over real connections. One backend is started before the tests
 * and serves most of them, so files that one test writes into its data directory are still there
 * for the next. Tests that need other environment variables start a backend of their own, which
 * ends with their scope. Malformed requests are composed by `http`, `json` and `form` and sent as
 * raw bytes by `exchange`; well-formed ones mostly go through the backend's own `request` and
 * `json`.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../testing/backend.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
// The shared backend outlives the scope of each test, so `await using` can't end it and its
// disposer is called by hand. The returned promise makes vitest wait for it.
afterAll(() => backend[Symbol.asyncDispose]());

/** Sends bytes as they are and answers all that comes back, until the backend hangs up. */
async function exchange(bytes: string, { isCut = false } = {}): Promise<{ status: number; body: string }> {
  // A bare socket, because an HTTP client would correct or refuse much of what is sent here, such
  // as a foreign Host, a wrong length or bytes that are no HTTP.
  const socket = connect(Number(new URL(backend.url).port), '127.0.0.1');
  let answer = '';
  socket.setEncoding('utf8').on('data', text => {
    answer += text;
  });
  socket.write(bytes);
  // Closes the sending half alone: the backend learns that no more bytes follow, and its answer
  // can still arrive.
  if (isCut) socket.end();
  // Relies on the backend hanging up, which is why `http` asks for `Connection: close`. A socket
  // error rejects here and fails the test instead of leaving it waiting.
  await once(socket, 'close');
  // The first blank line parts head and body. From `HTTP/1.1 400 Bad Request` the second word
  // gives 400; without an answer the status is NaN, which equals no expected one.
  const [head = '', body = ''] = answer.split('\r\n\r\n', 2);
  return { status: Number(head.split(' ')[1]), body };
}

/**
 * Composes a request. The length counts bytes, not characters, so a body with other than ASCII
 * text is framed rightly too. Host is added only when the case brings none, since HTTP/1.1 demands
 * exactly one. The empty entry before the body becomes the blank line that ends the headers.
 */
function http(start: string, headers: string[] = [], body = ''): string {
  const length = `Content-Length: ${Buffer.byteLength(body)}`;
  const named = headers.some(header => header.startsWith('Host:')) ? [] : ['Host: localhost'];
  return [`${start} HTTP/1.1`, ...named, 'Connection: close', length, ...headers, '', body].join('\r\n');
}

const json = (body: string, type = 'application/json') =>
  http('POST /api/config/locale', [`Content-Type: ${type}`], body);
/**
 * The boundary is X, so a part opens with `--X` and the whole form ends with `--X--`. Cases that
 * leave the last one out send a form that is cut short, though its Content-Length is right.
 */
const form = (...lines: string[]) =>
  http('POST /api/upload', ['Content-Type: multipart/form-data; boundary=X'], lines.join('\r\n'));
const file = 'Content-Disposition: form-data; name="file"; filename="a.txt"';

// Each row holds a name, the request, the expected status and a piece of the expected body. The
// oversized bodies lie just above their limits, such as 25 * 1024 * 1024 + 1 spaces against 25 MB.
// The `text/plain` case isn't parsed as JSON, so the route meets an empty body and itself refuses
// the missing locale.
test.each([
  ['unfinished JSON', json('{"locale":'), 400, 'Invalid JSON body'],
  ['unknown charset', json('{}', 'application/json; charset=klingon'), 415, 'unsupported charset'],
  ['too much JSON', json(' '.repeat(25 * 1024 * 1024 + 1)), 413, 'Content exceeds the 25MB limit'],
  ['no JSON at all', json('locale=en', 'text/plain'), 400, 'invalid locale'],
  ['broken escape in a name', http('POST /api/adapter/%E0%A4%A/connect'), 400, 'decode param'],
  ['null byte in a path', http('GET /api/file-content?path=/tmp%00'), 403, 'Access denied'],
  [
    'form without a boundary',
    http('POST /api/upload', ['Content-Type: multipart/form-data'], 'x'),
    400,
    'Boundary',
  ],
  ['form cut short', form('--X', file, '', 'text'), 400, 'Unexpected end of form'],
  [
    'form with another field',
    form('--X', file.replace('"file"', '"other"'), '', 'text', '--X--', ''),
    400,
    'Unexpected',
  ],
  [
    'form without a file',
    form('--X', 'Content-Disposition: form-data; name="a"', '', 'text', '--X--', ''),
    400,
    'No file',
  ],
  [
    'too large a file',
    form('--X', file, '', 'x'.repeat(20 * 1024 * 1024 + 1), '--X--', ''),
    413,
    'the 20MB limit',
  ],
  ['another host', http('GET /api/config', ['Host: rebound.example:4000']), 403, 'Origin not allowed'],
  [
    'page of another site',
    http('GET /api/config', ['Origin: https://site.example']),
    403,
    'Origin not allowed',
  ],
  ['page without an origin', http('GET /health', ['Origin: null']), 403, 'Origin not allowed'],
  ['mini app without a page', http('GET /vnxapp-runtime/gone.js', ['Origin: null']), 404, ''],
  ['no HTTP', '\x16\x03\x01\x02\x00 hello', 400, ''],
  ['unknown method', http('BREW /api/config'), 400, ''],
  ['rare method', http('PROPFIND /api/config'), 404, ''],
  ['too long a header', http('GET /health', [`X: ${'x'.repeat(20_000)}`]), 431, ''],
])('refuses a malformed request clearly: %s', async (_name, request, status, message) => {
  const answer = await exchange(request);
  expect(answer.status).toBe(status);
  expect(answer.body).toContain(message);
  // Not every refusal is JSON: bytes that are no HTTP, an unknown method or too long a header are
  // turned down by Node's parser before the application sees them.
  if (answer.body.startsWith('{')) expect(JSON.parse(answer.body).success).toBe(false);
  // Finds lines of a stack trace, such as `at run (app.ts:12:5)`, which must not reach the caller.
  expect(answer.body).not.toMatch(/\bat .*:\d+/);
  // The same backend has to go on answering after each bad request.
  expect(await backend.json('/health')).toMatchObject({ ok: true });
});

test('refuses a request that is cut short', async () => {
  // Nine bytes are announced and two are sent. Without `isCut` the backend would go on waiting for
  // the other seven.
  const { status } = await exchange(json('{}').replace('Length: 2', 'Length: 9'), { isCut: true });
  expect(status).toBe(400);
});

// The origin has another port than the backend, so a browser asks with OPTIONS first. With
// credentials it accepts only the exact origin in the answer, not `*`.
test('a page of this computer may call with credentials', async () => {
  const origin = 'http://localhost:5173';
  const answer = await backend.request('/api/config', { method: 'OPTIONS', headers: { origin } });
  expect(answer.status).toBe(204);
  expect(answer.headers.get('access-control-allow-origin')).toBe(origin);
  expect(answer.headers.get('access-control-allow-credentials')).toBe('true');
});

test('keeps an uploaded file and shows it without its scripts', async () => {
  const body = new FormData();
  // The stored name is made of digits and keeps only the extension, in the spelling it came with.
  body.set('file', new File(['<svg/>'], '图.SVG', { type: 'image/svg+xml' }));
  const stored = await backend.json('/api/upload', { body });
  expect(stored).toMatchObject({ success: true, isImage: true });
  expect(stored.filename).toMatch(/^\d+-\d+\.SVG$/);

  const byPath = (path: string) => `/api/file-content?path=${encodeURIComponent(path)}`;
  // The last ones are those of messages from before the data directory was moved, and copied, here.
  const former = `C:\\workspace\\.vantrel\\uploads\\${stored.filename}`;
  // The file at the former place exists and has other content, so the expected `<svg/>` proves
  // that the copy in the present uploads folder is the one shown.
  const original = join(backend.dataDir, 'former', 'uploads', stored.filename);
  mkdirSync(dirname(original), { recursive: true });
  writeFileSync(original, '<svg>since changed there</svg>');
  for (const address of [stored.url, byPath(stored.path), byPath(former), byPath(original)]) {
    const shown = await backend.request(address);
    expect(await shown.text()).toBe('<svg/>');
    expect(shown.headers.get('content-type')).toBe('image/svg+xml');
    // An SVG opened as a page of its own could run scripts; `sandbox` makes the browser refuse
    // them.
    expect(shown.headers.get('content-security-policy')).toBe('sandbox');
  }
});

test('opens and shows no files that it must not', async () => {
  // This file exists, so the 403 for it comes from the two dots in its name and not from a failed
  // lookup.
  const doubleDot = join(backend.dataDir, 'a..txt');
  writeFileSync(doubleDot, '');
  const show = (path: string) => backend.request(`/api/file-content?path=${encodeURIComponent(path)}`);
  const open = (path?: string) => backend.request('/api/open-file', { body: { path } });
  // The answers keep the order of the requests, so each status below belongs to the call at the
  // same place. The `-beside` path begins with the data directory's path without lying in it,
  // which a plain comparison of beginnings would miss.
  const answers = await Promise.all([
    show(''),
    show(join(backend.dataDir, '..', 'x')),
    show(`${backend.dataDir}-beside`),
    show(backend.dataDir),
    open(),
    open(doubleDot),
    open('/no/such/file'),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([400, 403, 403, 404, 400, 403, 404]);
});

test('sends no keys, whatever path leads to them, and lets nothing run or be framed', async () => {
  const { dataDir } = backend;
  const uploads = join(dataDir, 'uploads');
  mkdirSync(uploads, { recursive: true });
  mkdirSync(join(dataDir, 'litellm-proxy'), { recursive: true });
  writeFileSync(join(dataDir, 'config', 'models.json'), '{"key":"sk-secret"}');
  writeFileSync(join(dataDir, 'litellm-proxy', 'config.yaml'), '');
  // Both links lie in the uploads folder but lead out of it, one to a folder and one to a file. A
  // check of the path's text alone would let them pass.
  symlinkSync(join(dataDir, 'config'), join(uploads, 'all'));
  symlinkSync('/etc/passwd', join(uploads, 'name.txt'));
  writeFileSync(join(uploads, 'run.js'), 'alert(1)');
  const content = (path: string) => `/api/file-content?path=${encodeURIComponent(join(dataDir, path))}`;
  const secrets = [
    content('config/models.json'),
    content('litellm-proxy/config.yaml'),
    content('db/morlith.db'),
    content('uploads/all/models.json'),
    content('uploads/name.txt'),
  ];
  // The address is compared along with the status so that a failure names the path that got
  // through.
  for (const address of secrets)
    expect([address, (await backend.request(address)).status]).toEqual([address, 403]);
  // Here the status is left open and only the content counts. `%2f` doesn't part segments for the
  // router and becomes a slash only when the name is decoded.
  for (const path of ['all/models.json', 'name.txt', '..%2fconfig%2fmodels.json'])
    expect(await (await backend.request(`/api/uploads/${path}`)).text()).not.toMatch(/sk-secret|root:/);

  // As plain text with `nosniff`, the file isn't run even when a page names it as its script.
  const script = await backend.request('/api/uploads/run.js');
  expect(Object.fromEntries(script.headers)).toMatchObject({
    'content-type': 'text/plain; charset=utf-8',
    'content-security-policy': 'sandbox',
    'x-content-type-options': 'nosniff',
    'x-frame-options': 'SAMEORIGIN',
  });
  // Answers of the API get another policy than stored files: only pages of the same origin may
  // frame them.
  expect(Object.fromEntries((await backend.request('/api/config')).headers)).toMatchObject({
    'content-security-policy': "frame-ancestors 'self'",
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
  });
  const app = await backend.request('/app-runtime/x/index.html');
  expect([app.status, app.headers.get('content-security-policy')]).toEqual([404, null]);
});

// Browsers set `Sec-Fetch-Dest` themselves and scripts can't change it: `image` for a picture's
// address, `empty` for `fetch` and `EventSource`.
test('gives live events to pages, and to nothing that a page only shows', async () => {
  const ask = (headers: Record<string, string>) => backend.request('/api/events', { headers });
  expect((await ask({ 'Sec-Fetch-Dest': 'image' })).status).toBe(403);
  const stream = await ask({ 'Sec-Fetch-Dest': 'empty' });
  expect(stream.status).toBe(200);
  // A stream of events has no end of its own, so the connection is given up here.
  await stream.body!.cancel();
});

test('opens a file with a program that stays open and talks a lot', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-opener-'));
  // Fails with code 4 for a path that ends in `broken`. Otherwise it writes 2,000,000 bytes, more
  // than a pipe usually holds: if they went to a pipe that nobody reads, it would hang there and
  // never create the `.seen` file. Then it stays open for three seconds.
  const opener = `#!/bin/sh
    case $1 in *broken) exit 4;; esac
    head -c 2000000 /dev/zero
    touch "$1.seen"
    sleep 3`;
  // Linux opens files with `xdg-open` and macOS with `open`. The folder stands first in PATH, so
  // these are found before the system's own.
  for (const name of ['xdg-open', 'open']) writeFileSync(join(folder, name), opener, { mode: 0o755 });
  await using desktop = await startBackend({ env: { PATH: `${folder}:${process.env.PATH}` } });
  // One of the same name in the data directory isn't the one that is meant.
  for (const place of [folder, desktop.dataDir]) mkdirSync(join(place, 'uploads'), { recursive: true });
  writeFileSync(join(desktop.dataDir, 'uploads', 'text'), '');
  for (const name of ['uploads/text', 'broken']) writeFileSync(join(folder, name), '');
  const open = (name: string) => desktop.json('/api/open-file', { body: { path: join(folder, name) } });
  expect(await Promise.all([open('uploads/text'), open('broken')])).toEqual([
    { success: true },
    { success: false, code: 'NOT_OPENED', message: expect.stringContaining('code 4') },
  ]);
  expect(existsSync(join(folder, 'uploads', 'text.seen'))).toBe(true);
  rmSync(folder, { recursive: true });
});

test('asks for the key under /api alone, when one is set', async () => {
  await using locked = await startBackend({ env: { MORLITH_API_KEY: 'the key' } });
  const status = async (path: string, authorization: string) =>
    (await fetch(locked.url + path, { headers: { authorization } })).status;
  expect(await status('/api/config', 'Bearer the key')).toBe(200);
  // The scheme is compared with its case, so `bearer` in lower case is refused.
  expect(await status('/api/config', 'bearer the key')).toBe(401);
  expect(await status('/api/events', '')).toBe(401);
  // Uploads are taken before everything else.
  const upload = await fetch(`${locked.url}/api/apps/any/bridge/fs-write?path=a`, {
    method: 'POST',
    body: 'a',
  });
  // This route is set up before the key check for `/api`, so the 401 shows that it asks for the
  // key itself.
  expect(upload.status).toBe(401);
  expect(await status('/health/detailed', '')).toBe(200);
});

test('shows the cached brand', async () => {
  // 64 hexadecimal digits, the length of a SHA-256. It isn't the hash of the file's bytes.
  const sha256 = 'ab'.repeat(32);
  // Has to come before the brand is written below, which the running backend then picks up without
  // a restart.
  expect(await backend.json('/api/branding')).toEqual({ title: 'Vantrel', iconUrl: null, splashUrl: null });
  mkdirSync(join(backend.dataDir, 'branding'));
  writeFileSync(join(backend.dataDir, 'branding', `icon-${sha256}.png`), 'picture');
  const icon = { file: `icon-${sha256}.png`, sha256 };
  writeFileSync(join(backend.dataDir, 'morlith.json'), JSON.stringify({ title: 'Acme', icon }));

  const { title, iconUrl } = await backend.json('/api/branding');
  expect([title, iconUrl]).toEqual(['Acme', `/api/branding/asset/icon?v=${sha256}`]);
  const shown = await backend.request(iconUrl);
  expect(await shown.text()).toBe('picture');
  // The address contains the hash, so another picture gets another address and browsers may keep
  // this one for good. An outdated hash therefore gets 404 and not the current picture.
  expect(shown.headers.get('cache-control')).toContain('immutable');
  expect((await backend.request('/api/branding/asset/icon?v=old')).status).toBe(404);
  expect((await backend.request('/api/branding/asset/..%2ficon')).status).toBe(404);
});
