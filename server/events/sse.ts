import type { Express, Response } from 'express';
import { followLanguages } from '../i18n/index.ts';
import { afterCommit } from '../shared/afterCommit.ts';
import type { LiveEventName, LiveEvents } from '../shared/records/liveEvents.ts';
import { Refusal } from '../shared/refusal.ts';

/** Above the largest event that one request body can produce. */
const MAX_CLIENT_BUFFER_BYTES = 32 * 1024 * 1024;
const HEARTBEAT_MS = 30_000;

type Listener = (event: LiveEventName, data: LiveEvents[LiveEventName]) => void;

/** The open live-event streams, in the order they connected. */
export const sseClients = new Set<Response>();
const listeners = new Set<Listener>();
/** What the user was told while no page was open. */
const unheard: Buffer[] = [];
const MAX_UNHEARD = 50;

export function setupSSE(app: Express): void {
  app.get('/api/events', (req, res) => {
    // A browser has few connections to a host, and whatever else than a page asks for this one, such as a picture, would
    // hold it for ever.
    const asker = req.get('Sec-Fetch-Dest') ?? 'empty';
    if (!['empty', 'document'].includes(asker)) throw new Refusal(403, 'Live events are for pages only');
    followLanguages(req.headers['accept-language']);
    res.writeHead(200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-cache',
      Connection: 'keep-alive',
    });
    const beat = () => write(res, ': heartbeat\n\n');
    beat();
    const heartbeat = setInterval(beat, HEARTBEAT_MS);
    res.on('close', () => {
      clearInterval(heartbeat);
      sseClients.delete(res);
    });
    sseClients.add(res);
    for (const frame of unheard.splice(0)) write(res, frame);
  });
}

/**
 * Tells the in-process listeners first, then every connected client. What is told inside a transaction goes out
 * once its rows are stored, and never if they are not.
 */
export function broadcast<Name extends LiveEventName>(event: Name, data: LiveEvents[Name]): void {
  afterCommit(() => tell(event, data));
}

/** As `broadcast`, for what the user must notice: while no page is open, it waits for the next one. */
export function broadcastToUser<Name extends LiveEventName>(event: Name, data: LiveEvents[Name]): void {
  afterCommit(() => {
    const frame = tell(event, data);
    if (sseClients.size > 0) return;
    unheard.push(frame);
    if (unheard.length > MAX_UNHEARD) unheard.shift();
  });
}

function tell(event: LiveEventName, data: LiveEvents[LiveEventName]): Buffer {
  for (const listener of [...listeners]) {
    try {
      listener(event, data);
    } catch (error) {
      console.error('[SSE] listener error:', (error as Error).message);
    }
  }
  const frame = Buffer.from(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);
  for (const client of sseClients) write(client, frame);
  return frame;
}

/** Calls `listener` on every broadcast until the returned function is called. */
export function addListener(listener: Listener): () => void {
  const own: Listener = (event, data) => listener(event, data);
  listeners.add(own);
  return () => void listeners.delete(own);
}

export function closeAllConnections(): void {
  for (const client of sseClients) client.end();
  sseClients.clear();
}

function write(client: Response, bytes: string | Buffer): void {
  if (client.writableEnded || client.destroyed) {
    drop(client);
    return;
  }
  try {
    const flowing = client.write(bytes);
    if (!flowing && client.writableLength > MAX_CLIENT_BUFFER_BYTES) drop(client);
  } catch {
    drop(client);
  }
}

function drop(client: Response): void {
  sseClients.delete(client);
  client.destroy();
}
