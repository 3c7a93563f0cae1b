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

/** Sends a form whose end never comes; the connection breaks off once the backend writes files, or waits for the answer. */
async function sendPart(path: string, files: number, { isCut }: { isCut: boolean }) {
  const request = new Request(backend.url, { method: 'POST', body: form(files) });
  const type = request.headers.get('content-type');
  const body = Buffer.from(await request.arrayBuffer()).subarray(0, -50_000);
  const length = isCut ? body.length + 50_000 : body.length;
  const socket = connect(Number(new URL(backend.url).port), '127.0.0.1').resume();
  const head = [`POST ${path} HTTP/1.1`, 'Host: localhost', 'Connection: close', `Content-Type: ${type}`];
  socket.write(`${head.join('\r\n')}\r\nContent-Length: ${length}\r\n\r\n`);
  socket.write(body);
  if (isCut) {
    await waitUntil(() => leftovers().length > 0);
    socket.destroy();
  }
  await once(socket, 'close');
}

test.each([
  ['/api/upload', 1],
  ['/api/docs/any/assets', 1],
  ['/api/libraries/any/upload', 12],
  ['/api/libraries/import-vnxlib', 1],
  ['/api/map/import', 1],
  ['/api/apps/import', 1],
])('an upload that breaks off or brings too much ends nothing and leaves nothing: %s', async (path, most) => {
  await sendPart(path, most, { isCut: true });
  await waitUntil(() => leftovers().length === 0);
  await sendPart(path, most, { isCut: false });
  for (const files of [most === 1 ? 2 : 21, 30]) {
    expect(await send(path, form(files))).toEqual([400, 'Too many files']);
  }
  await waitUntil(() => leftovers().length === 0);
});

test('names the limit that a file has passed', async () => {
  const answer = await send('/api/map/import', form(1, 256 * 1024 ** 2 + 1));
  expect(answer).toEqual([413, 'File size exceeds the 256MB limit']);
});
