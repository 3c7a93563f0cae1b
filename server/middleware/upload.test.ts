import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../testing/backend.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend[Symbol.asyncDispose]());

const leftovers = () => readdirSync(join(backend.dataDir, 'uploads'));
const form = (count: number, size = 100_000) => {
  const body = new FormData();
  for (let at = 0; at < count; at++) body.append('file', new File(['x'.repeat(size)], `${at}.txt`));
  return body;
};

async function send(path: string, body: FormData): Promise<[status: number, message: string]> {
  const answer = await backend.request(path, { body });
  return [answer.status, ((await answer.json()) as { message: string }).message];
}

/** Sends a form without its last bytes, for which the backend waits unless the form is said to be shorter. */
async function sendPart(
  { url }: TestBackend,
  path: string,
  files: number,
  { missing = 50_000, isShorter = false } = {},
) {
  const request = new Request(url, { method: 'POST', body: form(files) });
  const type = request.headers.get('content-type');
  const whole = Buffer.from(await request.arrayBuffer());
  const part = whole.subarray(0, whole.length - missing);
  const socket = connect(Number(new URL(url).port), '127.0.0.1')
    .on('error', () => {})
    .resume();
  const head = [`POST ${path} HTTP/1.1`, 'Host: localhost', 'Connection: close', `Content-Type: ${type}`];
  socket.write(`${head.join('\r\n')}\r\nContent-Length: ${(isShorter ? part : whole).length}\r\n\r\n`);
  await new Promise(resolve => socket.write(part, resolve));
  return socket;
}

test.each([
  ['/api/upload', 1],
  ['/api/docs/any/assets', 1],
  ['/api/libraries/any/upload', 12],
  ['/api/libraries/import-vnxlib', 1],
  ['/api/map/import', 1],
  ['/api/apps/import', 1],
])('an upload that breaks off or brings too much ends nothing and leaves nothing: %s', async (path, most) => {
  const cut = await sendPart(backend, path, most);
  await waitUntil(() => leftovers().length > 0);
  cut.destroy();
  await waitUntil(() => leftovers().length === 0);
  await once(await sendPart(backend, path, most, { isShorter: true }), 'close');
  for (const files of [most === 1 ? 2 : 21, 30]) {
    expect(await send(path, form(files))).toEqual([400, 'Too many files']);
  }
  await waitUntil(() => leftovers().length === 0);
});

test('an upload whose sender leaves after the last byte leaves nothing either', async () => {
  const send = () => sendPart(backend, '/api/libraries/any/upload', 12, { missing: 0 });
  const gone = await Promise.all(Array.from({ length: 20 }, send));
  for (const socket of gone) socket.destroy();
  await waitUntil(() => leftovers().length === 0);
});

test('the next start removes what a killed backend has received in part', async () => {
  await using killed = await startBackend();
  const { dataDir } = killed;
  const folder = join(dataDir, 'uploads');
  await sendPart(killed, '/api/upload', 1);
  await waitUntil(() => readdirSync(folder).length > 0);
  await killed.stop('SIGKILL');
  await using _next = await startBackend({ dataDir });
  expect(readdirSync(folder)).toEqual([]);
});

test('names the limit that a file has passed', async () => {
  const answer = await send('/api/map/import', form(1, 256 * 1024 ** 2 + 1));
  expect(answer).toEqual([413, 'File size exceeds the 256MB limit']);
});
