/*
 * Runs web requests against a real HTTP server on 127.0.0.1. Tests put handlers into a shared
 * table under a path, ask for that path and check what arrives or how it fails. Handlers stay in
 * the table, and the test of the signal uses two that the test before it has added, so it can't
 * run alone.
 */
import { once } from 'node:events';
import { existsSync, openAsBlob, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test } from 'vitest';
import { askJson, fetchOutside, readBytes, saveToFile } from './index.ts';
import { isThisComputer } from './roads.ts';

type Answer = (req: IncomingMessage, res: ServerResponse) => void;
const routes: Record<string, Answer> = {};
const server = createServer((req, res) => routes[req.url!]!(req, res)).listen(0, '127.0.0.1');
await once(server, 'listening');
afterAll(() => {
  // `close` leaves connections with an unfinished answer open, and some handlers here never finish
  // theirs.
  server.close();
  server.closeAllConnections();
});
const { port } = server.address() as AddressInfo;
const url = (path: string) => `http://127.0.0.1:${port}${path}`;
const file = join(process.env.VANTREL_DATA_DIR!, 'file');

test('sends JSON and reads what comes back, whatever it is', async () => {
  routes['/json'] = async (req, res) => {
    // The length sent is that of the packed bytes, so it must not limit or describe the unpacked
    // text.
    const body = gzipSync(
      JSON.stringify({ method: req.method, type: req.headers['content-type'], got: await text(req) }),
    );
    res
      .writeHead(409, { 'Content-Encoding': 'gzip', 'Content-Length': body.length, 'x-told': 'yes' })
      .end(body);
  };
  const answer = await askJson(url('/json'), { json: { a: '中' } });
  expect(answer).toMatchObject({
    status: 409,
    ok: false,
    body: { method: 'POST', type: 'application/json', got: '{"a":"中"}' },
  });
  expect(answer.headers.get('x-told')).toBe('yes');

  routes['/page'] = (_, res) => res.end('<html>');
  expect(await askJson(url('/page'))).toMatchObject({ status: 200, body: undefined });
  const fetch = async () => Response.json({ scripted: true });
  expect((await askJson('https://vendor.test', { fetch })).body).toEqual({ scripted: true });
});

test('uploads a file with its length, also where a redirect sends it', async () => {
  writeFileSync(file, 'x'.repeat(300_000));
  // A 307 keeps method and body, so the file has to be read a second time, which a Blob allows.
  routes['/here'] = (_, res) => res.writeHead(307, { location: '/there' }).end();
  routes['/there'] = async (req, res) => {
    const { length } = await text(req);
    res.end(`${req.method} ${req.headers['content-length']} ${length}`);
  };
  const sent = await fetchOutside(url('/here'), { method: 'PUT', body: await openAsBlob(file) });
  expect(await sent.text()).toBe('PUT 300000 300000');
});

test('limits silence but not the whole time, and the size of what arrives', async () => {
  // Twenty pieces 100 ms apart take about 2 seconds: longer than the 1500 ms of silence allowed
  // below, though no single gap comes near it.
  routes['/slow'] = async (_, res) => {
    for (let piece = 0; piece < 20; piece++) {
      res.write('.');
      await new Promise(resolve => setTimeout(resolve, 100));
    }
    res.end();
  };
  const slow = await fetchOutside(url('/slow'), { silenceMs: 1500 });
  // Exactly 20 bytes pass a limit of 20; only more would fail.
  expect((await readBytes(slow, 20)).toString()).toBe('.'.repeat(20));

  routes['/mute'] = () => {};
  await expect(fetchOutside(url('/mute'), { silenceMs: 100 })).rejects.toMatchObject({ code: 'SILENT' });
  // The head arrives here, so `fetchOutside` succeeds and the silence shows only while the body is
  // read.
  routes['/stalls'] = (_, res) => void res.write('a part');
  const stalled = await fetchOutside(url('/stalls'), { silenceMs: 1000 });
  await expect(saveToFile(stalled, file, 100)).rejects.toMatchObject({ code: 'SILENT' });
  // The upload test has written this file, so the old content must be gone too.
  expect(existsSync(file)).toBe(false);

  // No length is announced, so the limit takes effect while counting, at the sixth byte.
  const tooLarge = await fetchOutside(url('/slow'));
  await expect(saveToFile(tooLarge, file, 5)).rejects.toMatchObject({ code: 'TOO_LARGE' });
  expect(existsSync(file)).toBe(false);
});

test('ends with its signal, before the answer and in the middle of it', async () => {
  const reason = new Error('The user has left');
  // The first never sends a head, the second stops within the body; both must fail with the very
  // object given to `abort`.
  for (const path of ['/mute', '/stalls']) {
    const left = new AbortController();
    const asked = fetchOutside(url(path), { signal: left.signal }).then(response => response.text());
    setTimeout(() => left.abort(reason), 100);
    await expect(asked).rejects.toBe(reason);
  }
});

test('what stays on this computer never goes to a proxy', () => {
  routes['/'] = (_, res) => res.end();
  const own = ['localhost', 'app.localhost', '127.0.0.1', '127.8.0.1', '[::1]', '[::ffff:7f00:1]', '0.0.0.0'];
  expect(own.filter(host => !isThisComputer(host))).toEqual([]);
  // Addresses of the machine's own network interfaces count as local, so this expects it to have
  // none of these.
  const others = ['vendor.test', '10.1.2.3', 'localhost.vendor.test', '[fe80::1]', '1.127.0.0'];
  expect(others.filter(isThisComputer)).toEqual([]);
});
