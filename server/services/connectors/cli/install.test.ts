/*
 * Drives the backend's connector routes through installing, switching and refusing tool versions,
 * while a registry on loopback serves whatever the tests have put into `files` and notes each
 * request in `asked`. The backend is started once, after the first archive is on offer, because
 * its environment must already hold the registry's address. The WeCom tests build on each other in
 * order: the first installs `WECOM_VERSION`, the second adds 1.4.0, and the third expects exactly
 * these two to be left.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { create } from 'tar';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../testing/backend.ts';
import {
  startWecomPlatform,
  WECOM_PACKAGE,
  WECOM_VERSION,
  type WecomPlatform,
} from '../../../../testing/wecomPlatform.ts';

const NAME = `@wecom%2Fcli-${process.platform}-${process.arch}`;

let platform: WecomPlatform;
let backend: TestBackend;
/** What the package registry has: descriptions and archives, by path. */
const files: Record<string, object | Buffer> = {};
const asked: string[] = [];
/**
 * A path without an entry gets 404, on which the case of 9.9.9 and the fallback to the newest
 * version rely.
 */
const registry = createServer((req, res) => {
  asked.push(req.url!);
  const file = files[req.url!];
  if (!file) res.writeHead(404).end();
  else res.end(Buffer.isBuffer(file) ? file : JSON.stringify(file));
}).listen(0, '127.0.0.1');
/**
 * Read at each call, since port 0 lets the system choose and the number is known only once the
 * server listens.
 */
const address = () => `http://127.0.0.1:${(registry.address() as AddressInfo).port}`;

/** Offers a version whose archive has these files, as the registry's packages do. */
async function offer(version: string, folder: string, digest?: string) {
  // Each offer overwrites this one file; earlier offers survive because their bytes are kept in
  // `files`.
  const archive = join(process.env.VANTREL_DATA_DIR!, 'archive.tgz');
  await create({ file: archive, gzip: { level: 1 }, cwd: folder, prefix: 'package', portable: true }, ['.']);
  const bytes = readFileSync(archive);
  // A given `digest` is hashed in place of the archive, so that the published checksum can't match
  // the bytes served.
  const integrity = `sha512-${createHash('sha512')
    .update(digest ?? bytes)
    .digest('base64')}`;
  const tarball = `${address()}/cli-${version}.tgz`;
  files[`/cli-${version}.tgz`] = bytes;
  files[`/${NAME}/${version}`] = { version, dist: { tarball, integrity } };
}

function folderOf(name: string, program: string) {
  const folder = join(process.env.VANTREL_DATA_DIR!, name);
  mkdirSync(join(folder, 'bin'), { recursive: true });
  writeFileSync(join(folder, 'bin', 'wecom-cli'), program, { mode: 0o755 });
  return folder;
}

beforeAll(async () => {
  platform = await startWecomPlatform();
  await offer(WECOM_VERSION, WECOM_PACKAGE);
  const env = { npm_config_registry: `${address()}/`, VANTREL_CLI_MIRROR_URL: address() };
  backend = await startBackend({ env: { ...platform.env, ...env } });
});
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await platform?.[Symbol.asyncDispose]();
  registry.close();
  registry.closeAllConnections();
});

const call = (path: string, body?: object) => backend.json(`/api/connectors/wecom/${path}`, { body });
const cli = () => join(backend.dataDir, 'connectors', 'wecom', 'cli');

test('installs the official tool, and logs in by its code', async () => {
  expect(await call('login', {})).toMatchObject({ success: false, code: 'CONNECTOR_WECOM_NOT_INSTALLED' });
  expect(await call('install', {})).toMatchObject({
    success: true,
    cliVersions: {
      installed: [WECOM_VERSION],
      current: WECOM_VERSION,
      previous: null,
      baseline: WECOM_VERSION,
    },
  });
  // Neither a `.staging-` folder nor a `.download-` file may remain beside these two.
  expect(readdirSync(cli()).sort()).toEqual(['current.json', 'versions']);

  expect(await call('login', {})).toMatchObject({ loginStatus: 'waiting', authStatus: 'unauthorized' });
  const code = () => backend.request('/api/connectors/wecom/qr');
  await waitUntil(async () => (await code()).ok, 60_000);
  const { headers } = await code();
  expect([headers.get('content-type'), headers.get('cache-control')]).toEqual(['image/png', 'no-store']);
  platform.isScanned = true;
  await waitUntil(async () => (await call('login/poll', {})).loginStatus === 'connected', 60_000);
  // The code of another login takes its place.
  platform.isScanned = false;
  await call('login', {});
  await waitUntil(async () => (await code()).ok, 60_000);
  await call('logout', {});
  expect((await code()).status).toBe(404);
});

test('switches between versions, and goes back', async () => {
  // The script hands its arguments to the real tool, so 1.4.0 passes the same checks from a folder
  // of its own.
  const newer = folderOf('newer', `#!/bin/sh\nexec "${join(WECOM_PACKAGE, 'bin', 'wecom-cli')}" "$@"\n`);
  await offer('1.4.0', newer);
  files[`/${NAME}/latest`] = files[`/${NAME}/1.4.0`]!;
  expect(await call('update')).toMatchObject({
    current: WECOM_VERSION,
    latest: '1.4.0',
    updateAvailable: true,
  });
  const inUse = async () => (await backend.json('/api/connectors')).connectors[1].cliVersions;
  await call('install', { version: '1.4.0' });
  expect(await inUse()).toMatchObject({ current: '1.4.0', previous: WECOM_VERSION });
  // Each switch records the version it leaves: going back from 1.4.0 makes 1.4.0 the previous one.
  expect(await call('rollback', {})).toMatchObject({
    success: true,
    version: WECOM_VERSION,
    previousVersion: '1.4.0',
  });
  // Emptied in place and only after the install, so that what is noted from here on comes from the
  // activation, which must do with the folder on disk.
  asked.length = 0;
  expect(await call('activate', { version: '1.4.0' })).toMatchObject({ success: true });
  expect(await inUse()).toMatchObject({ current: '1.4.0', previous: WECOM_VERSION });
  expect(asked).toEqual([]);
});

test('keeps nothing of a package that is not what it should be', async () => {
  const works = '#!/bin/sh\necho --json\n';
  await offer('2.0.0', folderOf('changed', works), 'another archive');
  // This program exits with 0 whatever it is asked, so it passes `--version` and fails only when
  // its help lacks an option.
  await offer('2.0.1', folderOf('unfit', works));
  await offer('2.0.2', folderOf('broken', '#!/bin/sh\necho no >&2; exit 3\n'));
  const linked = folderOf('linked', works);
  symlinkSync('/etc/passwd', join(linked, 'passwd'));
  await offer('2.0.3', linked);
  files[`/${NAME}/2.0.4`] = {
    version: '2.0.4',
    dist: { tarball: 'https://elsewhere.test/x.tgz', integrity: 'sha512-x' },
  };
  // 9.9.9 stays an error because only the baseline version may be replaced by the newest; `../x`
  // fails the version pattern before it can become a path.
  const refusals: [string, string][] = [
    ['2.0.0', 'The package is not the one that its maker has published'],
    ['2.0.1', 'This version of the tool doesn’t fit: it lacks --begin-time'],
    ['2.0.2', 'CLI exited with code 3: no'],
    ['2.0.3', 'The package has links or special files'],
    ['2.0.4', 'Refused to download from elsewhere.test, which is no official source'],
    ['9.9.9', 'The official source answered HTTP 404'],
    ['../x', 'This is no version'],
  ];
  for (const [version, error] of refusals)
    expect(await call('install', { version })).toMatchObject({ success: false, error });
  expect(readdirSync(cli()).sort()).toEqual(['current.json', 'versions']);
  // Versions are sorted as text, so this order holds only while `WECOM_VERSION` sorts before
  // 1.4.0.
  expect(readdirSync(join(cli(), 'versions')).sort()).toEqual([WECOM_VERSION, '1.4.0']);
  expect(existsSync(join(cli(), 'current.json'))).toBe(true);
});

test('takes the newest version of a tool whose tried one was never published, with the same checks', async () => {
  const system = process.platform === 'win32' ? 'windows' : process.platform;
  // On Linux x64 this gives `lark-cli-1.0.100-linux-amd64.tar.gz`.
  const asset = `lark-cli-1.0.100-${system}-${process.arch === 'x64' ? 'amd64' : 'arm64'}.tar.gz`;
  const folder = folderOf('lark', '');
  const program = '#!/bin/sh\necho --chat-id --text --idempotency-key\n';
  writeFileSync(join(folder, 'bin', 'lark-cli'), program, { mode: 0o755 });
  const archive = join(process.env.VANTREL_DATA_DIR!, asset);
  await create({ file: archive, gzip: true, cwd: folder }, ['.']);
  const bytes = readFileSync(archive);
  const releases = '/-/binary/lark-cli/v1.0.100';
  // Only `latest` is described, so the request for the baseline meets a 404 and the install turns
  // to 1.0.100.
  files['/@larksuite%2Fcli/latest'] = { version: '1.0.100' };
  files[`${releases}/${asset}`] = bytes;
  const install = () => backend.json('/api/connectors/feishu/install', { body: {} });
  const offerDigest = (of: Buffer | string) => {
    const digest = createHash('sha256').update(of).digest('hex');
    files[`${releases}/checksums.txt`] = Buffer.from(`${digest}  ${asset}\n`);
  };
  // The wrong checksum comes first: had the refused attempt left a version folder, the second
  // install would merely activate that.
  offerDigest('another archive');
  expect(await install()).toMatchObject({ success: false });
  offerDigest(bytes);
  expect(await install()).toMatchObject({ success: true, cliVersions: { current: '1.0.100' } });
});
