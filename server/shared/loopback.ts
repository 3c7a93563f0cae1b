import { lookup } from 'node:dns/promises';
import { API_KEY, NODE_API_URL } from '../config.ts';
import { fetchOutside, isThisComputer } from './outside/index.ts';
import { currentTrail, TRAIL_HEADER } from './triggerTrail.ts';

let port = 0;

/** Set once the HTTP server listens. */
export function setBackendPort(boundPort: number): void {
  port = boundPort;
}

export const backendUrl = (): string => NODE_API_URL || `http://127.0.0.1:${port}`;

/** A call of the backend to its own API; it carries the API key when one is set. */
export function callBackend(path: string, init: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers);
  if (API_KEY) headers.set('Authorization', `Bearer ${API_KEY}`);
  const trail = currentTrail();
  if (trail.triggers.length > 0) headers.set(TRAIL_HEADER, JSON.stringify(trail));
  // A connection that is kept may have timed out while this process was held up, and takes the next call with it.
  headers.set('Connection', 'close');
  return fetchOutside(backendUrl() + path, { ...init, headers });
}

/** Marks what is meant for a tool server, and never for this API, by whatever way it comes here. */
export const TOOL_SERVER_HEADER = 'X-Tool-Server-Call';

/** Whether an address leads to this backend now, whatever name of this computer it uses. */
export async function leadsHere(address: string): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || Number(url.port || 80) !== port) return false;
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const places = await lookup(host, { all: true }).catch(() => []);
  return [host, ...places.map(place => place.address)].some(isThisComputer);
}
