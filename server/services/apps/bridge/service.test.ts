/*
 * Tests the passing on of page requests against a real HTTP server on this machine. The server
 * notes each request in `heard` and picks its answer by path, so a test can check both what went
 * out and what came back. Refused wishes are tested on readWish alone, without any request.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { askService, readWish } from './service.ts';

const heard: Record<string, unknown>[] = [];
const server = createServer(async (req: IncomingMessage, res: ServerResponse) => {
  heard.push({
    method: req.method,
    url: req.url,
    type: req.headers['content-type'],
    body: Buffer.concat(await Array.fromAsync(req)).toString(),
  });
  // Each special path plays one case: a redirect, an answer without content, one byte more than
  // the 10 MiB limit, and JSON that breaks off.
  if (req.url === '/moved') res.writeHead(302, { Location: 'http://127.0.0.1:9/' }).end();
  else if (req.url === '/gone') res.writeHead(204).end();
  else if (req.url === '/large') res.end(Buffer.alloc(10 * 1024 ** 2 + 1));
  else if (req.url === '/broken') res.setHeader('Content-Type', 'application/json').end('{"a":');
  else res.setHeader('Content-Type', 'application/json').end('{"a":1}');
});
let baseUrl: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the base URL is known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

const ask = (path: unknown, more: object = {}) => askService(baseUrl, readWish({ path, ...more }));

test('a page speaks with the program of its app', async () => {
  const json = 'application/json';
  expect(await ask('/a?b=1', { method: 'post', body: { c: 2 } })).toEqual({
    status: 200,
    contentType: json,
    body: { a: 1 },
  });
  await ask('/a', { method: 'PUT', body: 'text' });
  // The body is dropped for GET, which is why the third entry in `heard` has an empty body and no
  // type.
  await ask('/a', { body: 'never with GET' });
  // Compares the whole list, so it has to come before the requests below, which add entries of
  // their own.
  expect(heard).toEqual([
    { method: 'POST', url: '/a?b=1', type: json, body: '{"c":2}' },
    { method: 'PUT', url: '/a', type: 'text/plain; charset=utf-8', body: 'text' },
    { method: 'GET', url: '/a', type: undefined, body: '' },
  ]);
  // Text that can't be parsed comes back as it is, although its type says JSON.
  expect(await ask('/broken')).toMatchObject({ body: '{"a":' });
  expect(await ask('/moved')).toMatchObject({ status: 302 });
  expect(await ask('/gone', { method: 'DELETE' })).toEqual({ status: 204, contentType: '', body: '' });
  await expect(ask('/large')).rejects.toMatchObject({ code: 'UPSTREAM_ERROR' });
});

test('and with nobody else', () => {
  // In turn: no string, no leading slash, two forms that a URL parser reads as another host, a
  // control character, and 8193 characters, one more than allowed.
  const paths = [undefined, 'a', '//example.org/', '/\\example.org', '/a\nb', `/${'a'.repeat(8192)}`];
  for (const path of paths)
    expect(() => readWish({ path })).toThrow(expect.objectContaining({ status: 400 }));
  expect(() => readWish({ path: '/', method: 'HEAD' })).toThrow(expect.objectContaining({ status: 400 }));
});
