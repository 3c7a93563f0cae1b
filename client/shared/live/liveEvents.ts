import { createParser } from 'eventsource-parser';
import type { LiveEventName, LiveEvents } from '../../../server/shared/records/liveEvents.ts';
import { authorization } from '../api/request.ts';

const SSE_URL = '/api/events';
const BASE_DELAY_MS = 3000;
const MAX_DELAY_MS = 30_000;

type Handler<Name extends LiveEventName = LiveEventName> = (data: LiveEvents[Name]) => void;
type HandlerTable = { [Name in LiveEventName]?: Handler<Name> };
type Callback = () => void;
interface Losses {
  onReconnect?: Callback;
  onReconnected?: Callback;
}

const handlers = new Map<string, Set<Handler>>();
const lostCallbacks = new Set<Callback>();
const reconnectedCallbacks = new Set<Callback>();
let stream: AbortController | undefined;
let retry: ReturnType<typeof setTimeout> | undefined;
let delay = BASE_DELAY_MS;
let lost = false;
let tried = Promise.withResolvers<void>();

/**
 * The page's one live-event stream. Events carry no ids and nothing is sent again, so whoever keeps a copy of
 * the backend's data reads it anew in `onReconnected`.
 */
export const sseBus = {
  on<Name extends LiveEventName>(event: Name, handler: Handler<Name>): void {
    if (!handlers.has(event)) handlers.set(event, new Set());
    handlers.get(event)?.add(handler as Handler);
  },
  off<Name extends LiveEventName>(event: Name, handler: Handler<Name>): void {
    handlers.get(event)?.delete(handler as Handler);
  },
  /** Registers a table of handlers, one an event, and who hears of losses; the returned function takes all back. */
  follow(table: HandlerTable, { onReconnect, onReconnected }: Losses = {}): () => void {
    const entries = Object.entries(table) as [LiveEventName, Handler][];
    for (const [event, handler] of entries) sseBus.on(event, handler);
    if (onReconnect) sseBus.onReconnect(onReconnect);
    if (onReconnected) sseBus.onReconnected(onReconnected);
    return () => {
      for (const [event, handler] of entries) sseBus.off(event, handler);
      if (onReconnect) sseBus.offReconnect(onReconnect);
      if (onReconnected) sseBus.offReconnected(onReconnected);
    };
  },
  /** Called each time the stream fails. */
  onReconnect: (callback: Callback) => void lostCallbacks.add(callback),
  offReconnect: (callback: Callback) => void lostCallbacks.delete(callback),
  /** Called when the stream is open again after a loss. */
  onReconnected: (callback: Callback) => void reconnectedCallbacks.add(callback),
  offReconnected: (callback: Callback) => void reconnectedCallbacks.delete(callback),

  /** Settles when the stream is open, or can't be opened yet: whoever reads from then on misses no change. */
  start(): Promise<void> {
    if (!stream) {
      tried = Promise.withResolvers();
      void openEventSource();
    }
    return tried.promise;
  },
  stop(): void {
    stream?.abort();
    stream = undefined;
    clearTimeout(retry);
    lost = false;
  },
  /** Opens a fresh stream at once instead of waiting for the next try. */
  reconnect(): void {
    if (!stream) return;
    lost = true;
    delay = BASE_DELAY_MS;
    void openEventSource();
  },
};

/** Read with `fetch`, because the platform's own event source can't send the API key. */
async function openEventSource(): Promise<void> {
  stream?.abort();
  clearTimeout(retry);
  const own = new AbortController();
  stream = own;
  try {
    const response = await fetch(SSE_URL, {
      headers: authorization(),
      signal: own.signal,
      cache: 'no-store',
    });
    if (!response.ok || !response.body) throw new Error(`Live events answered ${response.status}`);
    opened();
    await readEvents(response.body);
  } catch (error) {
    if (stream === own) console.warn('[SSE] Connection lost:', (error as Error).message);
  }
  if (stream === own) failed();
}

function opened(): void {
  tried.resolve();
  delay = BASE_DELAY_MS;
  if (!lost) return;
  lost = false;
  callAll(reconnectedCallbacks, 'Reconnected');
}

function failed(): void {
  tried.resolve();
  lost = true;
  callAll(lostCallbacks, 'Reconnect');
  retry = setTimeout(() => {
    delay = Math.min(delay * 1.5, MAX_DELAY_MS);
    void openEventSource();
  }, delay);
}

async function readEvents(body: ReadableStream<Uint8Array>): Promise<void> {
  const parser = createParser({ onEvent: ({ event, data }) => dispatch(event ?? 'message', data) });
  const decoder = new TextDecoder();
  const reader = body.getReader();
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    parser.feed(decoder.decode(chunk.value, { stream: true }));
  }
}

function dispatch(event: string, text: string): void {
  const wanted = [...(handlers.get(event) ?? [])];
  if (wanted.length === 0) return;
  try {
    const data = JSON.parse(text);
    for (const handler of wanted) guard(() => handler(data), `[SSE] Handler error for ${event}:`);
  } catch (error) {
    console.error(`[SSE] Unreadable data of ${event}:`, error);
  }
}

function callAll(callbacks: Set<Callback>, name: string): void {
  for (const callback of [...callbacks]) guard(callback, `[SSE] ${name} callback error:`);
}

function guard(action: () => void, label: string): void {
  try {
    action();
  } catch (error) {
    console.error(label, error);
  }
}
