// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sseBus } from './liveEvents.ts';

/**
 * Each fetch adds the controller of its stream, so the last one belongs to the newest connection.
 */
let streams: ReadableStreamDefaultController<Uint8Array>[] = [];
const send = (text: string) => streams.at(-1)?.enqueue(new TextEncoder().encode(text));
/**
 * Moves no time, but lets waiting promises run on under the fake timers.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  streams = [];
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => new Response(new ReadableStream({ start: stream => void streams.push(stream) }))),
  );
});
afterEach(() => {
  sseBus.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  localStorage.clear();
});

test('events reach the handlers of their name, whatever other handlers do', async () => {
  const seen: unknown[] = [];
  const stop = sseBus.follow({ job_updated: job => seen.push(job) });
  const failing = () => {
    throw new Error('broken handler');
  };
  // Registered first, so the next handler gets the event only if the bus survives this throw.
  sseBus.on('agent_updated', failing);
  sseBus.on('agent_updated', mail => seen.push(mail));
  sseBus.start();
  await settle();

  // The chunk ends inside the JSON, so the bus has to keep that part until the next chunk
  // completes the event.
  send(': heartbeat\n\nevent: job_updated\ndata: {"id":');
  send('"电"}\n\nevent: unheard_of\ndata: {}\n\nevent: agent_updated\ndata: {"id":2}\n\n');
  await settle();
  expect(seen).toEqual([{ id: '电' }, { id: 2 }]);

  // Data that can't be parsed costs only its own event: two seen before and id 3 make three.
  send('event: job_updated\ndata: no json\n\nevent: job_updated\ndata: {"id":3}\n\n');
  await settle();
  expect(seen).toHaveLength(3);
  stop();
  send('event: job_updated\ndata: {"id":4}\n\n');
  await settle();
  expect(seen).toHaveLength(3);
});

test('a lost stream is opened again with growing pauses, and then everybody reads anew', async () => {
  const lost = vi.fn();
  const reconnected = vi.fn();
  sseBus.onReconnect(lost);
  sseBus.onReconnected(reconnected);
  sseBus.start();
  await settle();
  expect(reconnected).not.toHaveBeenCalled();

  // Begins with the moment of the loss, so that the first difference is the first pause.
  const tries = [Date.now()];
  vi.mocked(fetch).mockImplementation(async () => {
    tries.push(Date.now());
    throw new TypeError('Failed to fetch');
  });
  streams[0]?.close();
  await vi.advanceTimersByTimeAsync(150_000);
  const pauses = tries.slice(1).map((time, at) => Math.round((time - (tries[at] ?? 0)) / 100) / 10);
  // Each pause is 1.5 times the one before, up to 30 seconds: 6.75 is rounded to 6.8, and 34.2 is
  // cut to 30. Together they take about 122 seconds, so a ninth try would come after the 150.
  expect(pauses).toEqual([3, 4.5, 6.8, 10.1, 15.2, 22.8, 30, 30]);
  // Once for the loss itself and once for each failed try.
  expect(lost).toHaveBeenCalledTimes(1 + pauses.length);
  expect(reconnected).not.toHaveBeenCalled();

  vi.mocked(fetch).mockResolvedValue(new Response(new ReadableStream()));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(reconnected).toHaveBeenCalledTimes(1);
  sseBus.offReconnect(lost);
  sseBus.offReconnected(reconnected);
});

test('the stream carries the stored API key', async () => {
  localStorage.setItem('morlith_api_key', 'secret');
  sseBus.start();
  // A second start while the first is under way opens no other stream.
  sseBus.start();
  await settle();
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(fetch).toHaveBeenCalledWith(
    '/api/events',
    expect.objectContaining({ headers: { Authorization: 'Bearer secret' } }),
  );
});
