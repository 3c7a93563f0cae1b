/*
 * Checks which way a request to a model takes and when it is sent twice, with small local servers
 * as proxy and endpoint. Both tests count or list what reached the server, since the answer alone
 * wouldn't show a detour or a needless repeat.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';

async function listen(server: Server): Promise<string> {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('takes the proxy of the environment, but not to this machine', async () => {
  const asked: string[] = [];
  // A plain request reaches a proxy with the whole address as its `url`; for https the client
  // first asks for a tunnel, which arrives as `connect`.
  const proxy = createServer((req, res) => {
    asked.push(String(req.url));
    res.end('by proxy');
  }).on('connect', (req, socket) => {
    asked.push(`tunnel to ${req.url}`);
    socket.end('HTTP/1.1 503 Closed\r\n\r\n');
  });
  const proxyUrl = await listen(proxy);
  const localUrl = await listen(createServer((_req, res) => void res.end('directly')).unref());
  // Must come before the first request: an agent takes over the proxies when it is made, and is
  // then kept.
  for (const name of ['http_proxy', 'https_proxy']) vi.stubEnv(name, proxyUrl);
  const { describeFault, postToModel } = await import('./index.ts');
  const post = (url: string) =>
    postToModel(new URL(url), { headers: {}, body: '{}' }).then(text, error =>
      describeFault(error, 'the vendor'),
    );

  expect(await post('http://vendor.test/v1')).toBe('by proxy');
  expect(await post('https://vendor.test/v1')).toMatch(/^Connection error: the vendor.*503 Closed/s);
  expect(await post(localUrl)).toBe('directly');
  expect(asked).toEqual(['http://vendor.test/v1', 'tunnel to vendor.test:443']);
  proxy.close();
});

test('asks again when a server has closed the connection that is used again, and only then', async () => {
  const { postToModel } = await import('./index.ts');
  let requests = 0;
  // Request 2 comes over the connection kept from request 1 and is cut off, so it is repeated as
  // request 3.
  const server = createServer((req, res) => {
    requests++;
    if (requests === 1) res.end('first');
    else if (requests === 3) res.end('third');
    else req.socket.destroy();
  });
  const url = new URL(await listen(server));
  const post = () => postToModel(url, { headers: {}, body: '{}' }).then(text);
  expect(await post()).toBe('first');
  expect(await post()).toBe('third');
  // Forces a new connection for the last call. Request 4 is cut off there and not repeated, so the
  // count stays at 4.
  server.closeAllConnections();
  await expect(post()).rejects.toThrow();
  expect(requests).toBe(4);
  server.close();
});
