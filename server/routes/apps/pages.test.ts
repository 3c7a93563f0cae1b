/*
 * Asks a running backend for the pages of apps and checks which files it hands out and under which
 * headers. Requests go through a raw HTTP client, since the paths and the `Host` header have to
 * arrive exactly as written. Apps are created over the API, their files are written straight into
 * their folders, and the content policy is then compared with the app's permissions at the time of
 * the request.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend[Symbol.asyncDispose]());

const { ask, read, folderOf, write } = appCalls(() => backend);

interface Answer {
  status: number | undefined;
  body: string;
  headers: Record<string, unknown>;
}

/** As it is written: `fetch` would put paths in order first. */
const get = (path: string, headers: Record<string, string> = {}): Promise<Answer> =>
  new Promise((resolve, reject) => {
    const { hostname, port } = new URL(backend.url);
    // `Connection` comes after the caller's headers and closes the socket after each answer, so
    // none is kept open when the backend is disposed of.
    request({ hostname, port, path, headers: { ...headers, Connection: 'close' } }, async response => {
      // The chunks are joined before decoding, as a character may be split between two of them.
      const body = Buffer.concat(await Array.fromAsync(response)).toString();
      resolve({ status: response.statusCode, body, headers: response.headers });
    })
      .on('error', reject)
      .end();
  });

const makeApp = async (permissions = {}): Promise<string> =>
  (await read('POST ', { title: 'App', ui: { type: 'composed' }, permissions })).id;

test('a page gets the files of its app and nothing behind them', async () => {
  const app = await makeApp();
  write(app, 'ui-vendor/site/index.html', '<p>Site</p>');
  write(app, 'ui-vendor/site/app.js', '');
  write(app, 'ui/components/clock.js', '');
  write(app, 'ui/components/deep/clock.js', '');
  write(app, '.hidden/a.txt', '');
  mkdirSync(join(backend.dataDir, 'other'));
  // Makes the whole data directory reachable by a path that looks as if it lay inside the app.
  symlinkSync(backend.dataDir, join(folderOf(app), 'out'));

  // The query must not be taken as part of the file name.
  const page = await get(`/app-runtime/${app}/ui-vendor/site/index.html?v=1`);
  expect(page).toMatchObject({ status: 200, body: '<p>Site</p>' });
  expect(page.headers).not.toHaveProperty('x-frame-options');
  // The port is reachable under two host names, and the policy has to list both.
  const own = `http://localhost:${new URL(backend.url).port} ${backend.url}`;
  expect(page.headers['content-security-policy']).toBe(
    [
      "default-src 'none'",
      `script-src ${own} 'unsafe-inline'`,
      `style-src ${own} 'unsafe-inline'`,
      `img-src ${own} data: https:`,
      `media-src ${own} https:`,
      `font-src ${own} data:`,
      "connect-src 'none'",
      'sandbox allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads',
    ].join('; '),
  );

  // Modules of a page without an origin are asked for from elsewhere.
  const isOpen = async (path: string) =>
    (await get(`/app-runtime/${app}/${path}`, { Origin: 'null' })).headers['access-control-allow-origin'];
  expect(await isOpen('ui/components/clock.js')).toBe('*');
  expect(await isOpen('ui-vendor/site/app.js')).toBe('*');
  // Being below `ui/components` is not enough: a script in a deeper folder stays closed to other
  // origins.
  expect(await isOpen('ui/components/deep/clock.js')).toBeUndefined();
  expect(await isOpen('ui/app.json')).toBeUndefined();

  write(app, 'kv.json', '{}');
  // A harmless name for a file that is refused under its own, so the target has to count and not
  // the link.
  symlinkSync('kv.json', join(folderOf(app), 'link.json'));
  // Paths that lead out of the app's folder get 403, whether by `..`, encoded slashes or a link.
  // The others get 404, among them a lone `%`, which can't be decoded, and `KV.json`, which is the
  // same file where the file system ignores case.
  const refused: [string, number][] = [
    [`/app-runtime/${app}/kv.json`, 404],
    [`/app-runtime/${app}/ui/%2e%2e/KV.json`, 404],
    [`/app-runtime/${app}/link.json`, 404],
    [`/app-runtime/${app}/`, 404],
    [`/app-runtime/${app}/ui`, 404],
    [`/app-runtime/${app}/none`, 404],
    [`/app-runtime/${app}/%`, 404],
    [`/app-runtime/${app}/.hidden/a.txt`, 404],
    [`/app-runtime/${app}/%2e%2e/%2e%2e/config/app.json`, 403],
    [`/app-runtime/${app}/..%2f..%2fconfig/app.json`, 403],
    [`/app-runtime/${app}/out/config/app.json`, 403],
    ['/app-runtime/nobody/ui/app.json', 404],
    ['/app-runtime/', 404],
    ['/vnxapp-runtime/', 404],
    ['/vnxapp-runtime/none.html', 404],
    ['/vnxapp-runtime/%2e%2e/%2e%2e/server.js', 404],
  ];
  for (const [path, status] of refused) {
    // The path stands on both sides so that a failure names it.
    expect([path, await get(path)]).toMatchObject([path, { status, body: '' }]);
  }
  // The same page answered 200 above, so unpublishing alone closes it.
  await ask(`PUT /${app}/publish`, { published: false });
  expect(await get(`/app-runtime/${app}/ui-vendor/site/index.html`)).toMatchObject({ status: 404, body: '' });
});

test('the scripts of pages can be loaded by those without an origin', async () => {
  const { status, headers } = await get('/vnxapp-sdk.js');
  expect([status, headers]).toMatchObject([
    200,
    { 'content-type': 'text/javascript; charset=utf-8', 'cross-origin-resource-policy': 'cross-origin' },
  ]);
  expect(headers).not.toHaveProperty('content-security-policy');
  for (const name of ['composed.html', 'composed.js']) {
    const answer = await get(`/vnxapp-runtime/${name}`);
    expect(answer.status).toBe(200);
    expect(answer.headers).not.toHaveProperty('cross-origin-resource-policy');
  }
});

test('a page is told the address under which it was asked for, and what its app may do now', async () => {
  const app = await makeApp({ network: true });
  const policy = async (path: string) => {
    const headers = { Host: 'localhost:5173' };
    const value = String((await get(path, headers)).headers['content-security-policy']);
    // Keyed by the first word of each directive, with the whole directive as the value.
    return Object.fromEntries(value.split('; ').map(line => [line.split(' ')[0], line]));
  };
  const own = 'http://localhost:5173 http://127.0.0.1:5173';
  // The port comes from the `Host` header and not from the backend's own address, as it would
  // behind a development server.
  expect(await policy(`/vnxapp-runtime/composed.html?app=${app}`)).toMatchObject({
    'script-src': `script-src ${own} 'unsafe-inline'`,
    'connect-src': `connect-src ${own} https:`,
  });
  // A draft has no stored app behind its id. It gets `blob:` for scripts, which the page above
  // doesn't, and no network.
  expect(await policy('/vnxapp-runtime/composed.html?app=draft&draft=1')).toMatchObject({
    'script-src': `script-src ${own} 'unsafe-inline' blob:`,
    'connect-src': "connect-src 'none'",
  });
  // Withdrawn after the app was made with it, so the policy can't be one remembered from creation.
  await ask(`PUT /${app}/permissions`, { grant: { network: false } });
  expect(await policy(`/app-runtime/${app}/ui/app.json`)).toMatchObject({
    'connect-src': "connect-src 'none'",
  });
});
