import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { callBackend, setBackendPort } from './loopback.ts';

test('reaches the backend after this process was held up, as by a computer that slept', async () => {
  const server = createServer((_req, res) => res.end('taken')).listen(0, '127.0.0.1');
  server.keepAliveTimeout = 3000;
  await once(server, 'listening');
  setBackendPort((server.address() as AddressInfo).port);
  const post = async () => (await callBackend('/')).text();

  await post();
  await setTimeout(50);
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 4500);
  expect(await post()).toBe('taken');
  server.close();
});
