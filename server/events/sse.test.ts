/*
 * Tests live events over real sockets, against a small Express server with this one route. Each
 * test gets a new server on a free port, but the set of clients belongs to the tested module and
 * outlasts it, so all streams are closed after each test.
 */
import { once } from 'node:events';
import type { Server } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import express from 'express';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { waitUntil } from '../../testing/backend.ts';
import { addListener, broadcast, broadcastToUser, closeAllConnections, setupSSE, sseClients } from './sse.ts';

let server: Server;
beforeEach(async () => {
  const app = express().use(express.json());
  setupSSE(app);
  server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
});
afterEach(() => {
  closeAllConnections();
  server.closeAllConnections();
});

/** Opens a stream and answers the end of what has arrived on it so far. */
async function open(body = ''): Promise<{ socket: Socket; received: () => string }> {
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1');
  let received = '';
  socket.setEncoding('utf8').on('data', text => {
    // Keeps only the last 500 characters, so that the test with megabytes of events doesn't pile
    // them up.
    received = (received + text).slice(-500);
  });
  const headers = `Host: x\r\nContent-Type: application/json\r\nContent-Length: ${body.length}`;
  socket.write(`GET /api/events HTTP/1.1\r\n${headers}\r\n\r\n${body}`);
  // The first heartbeat shows that the stream is open; an event sent earlier could miss this
  // client.
  await waitUntil(() => received.includes(': heartbeat\n\n'));
  return { socket, received: () => received };
}

test('an event reaches every listener and client, whatever one of them does', async () => {
  const heard = vi.fn();
  const stopListening = [
    addListener(() => {
      // Registered first, so an error that wasn't caught would keep the event from the second
      // listener.
      throw new Error('broken listener');
    }),
    addListener(heard),
  ];
  // The second request has a body, which is read to its end before the stream opens. The client
  // must stay connected all the same.
  const clients = [await open(), await open('{"a":1}')];
  broadcast('job_updated', { jobId: 'j' });
  for (const { received } of clients) {
    await waitUntil(() => received().includes('event: job_updated\ndata: {"jobId":"j"}\n\n'));
  }
  for (const stop of stopListening) stop();
  broadcast('job_updated', { jobId: 'k' });
  expect(heard.mock.calls).toEqual([['job_updated', { jobId: 'j' }]]);

  closeAllConnections();
  // A chunk of length 0 ends a chunked answer, so the streams were finished and not just cut off.
  for (const { received } of clients) await waitUntil(() => received().endsWith('\r\n0\r\n\r\n'));
  expect(sseClients.size).toBe(0);
});

test('what the user must notice waits for a page, and is told once', async () => {
  broadcast('job_updated', { jobId: 'old' });
  broadcastToUser('job_updated', { jobId: 'new' });
  // The streams open one after the other: the first takes the waiting event, and the second must
  // not get it again.
  const [first, second] = [await open(), await open()];
  await waitUntil(() => first.received().includes('"new"'));
  broadcastToUser('job_updated', { jobId: 'last' });
  await waitUntil(() => second.received().includes('"last"'));
  expect([first, second].map(({ received }) => received().match(/(?<="jobId":")\w+/g))).toEqual([
    ['new', 'last'],
    ['last'],
  ]);
});

test('drops a client that stops reading, and no other', async () => {
  const [stalled, reader] = [await open(), await open()];
  // Unread data now fills the buffers between the two ends, up to 48 MB in all.
  stalled.socket.pause();
  const megabyte = 'x'.repeat(1024 * 1024);
  for (let sent = 0; sent < 48; sent++) {
    // `sent` comes after the megabyte, so it is within the characters that `open` keeps. Waiting
    // for the reader each time keeps it from falling behind as well.
    broadcast('adapter_pairing_required', { name: 'a', megabyte, sent });
    await waitUntil(() => reader.received().includes(`"sent":${sent}}`));
  }
  expect(sseClients.size).toBe(1);
});
