import type { RequestHandler } from 'express';
import { Refusal } from '../shared/refusal.ts';

const LOOPBACK_NAMES = new Set(['localhost', '127.0.0.1']);

/**
 * Only pages of this computer may use the API. The `Origin` of a page from elsewhere is refused, and so is a
 * `Host` that is not the loopback: a foreign page whose own name was made to resolve to 127.0.0.1 sends no
 * foreign origin, but it can't hide that name.
 */
export const allowLocalPages: RequestHandler = (req, res, next) => {
  const { origin, host } = req.headers;
  if (!isLoopback(`http://${host}`)) return next(refusal());
  // Pages of mini apps run in a sandbox whose origin is "null"; their own route decides about them.
  if (origin === undefined || req.path.startsWith('/app-runtime/')) return next();
  if (!isLoopback(origin)) return next(refusal());

  res.vary('Origin');
  res.set({ 'Access-Control-Allow-Origin': origin, 'Access-Control-Allow-Credentials': 'true' });
  if (req.method !== 'OPTIONS') return next();
  res.set({
    'Access-Control-Allow-Methods': 'GET,HEAD,PUT,PATCH,POST,DELETE',
    'Access-Control-Allow-Headers': req.get('Access-Control-Request-Headers') ?? '',
  });
  res.status(204).end();
};

function isLoopback(address: string): boolean {
  return URL.canParse(address) && LOOPBACK_NAMES.has(new URL(address).hostname);
}

const refusal = () => new Refusal(403, 'Origin not allowed');
