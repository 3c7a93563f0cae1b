import type { RequestHandler } from 'express';
import { TOOL_SERVER_HEADER } from '../shared/loopback.ts';
import { Refusal } from '../shared/refusal.ts';

const LOOPBACK_NAMES = new Set(['localhost', '127.0.0.1']);

/**
 * What the pages of mini apps load. They run in a sandbox whose origin is "null", which some browsers tell with each
 * request; the routes of these files decide about them.
 */
const FOR_MINI_APPS = /^\/((vnx)?app-runtime\/|vnxapp-sdk\.js$|api\/apps\/[^/]+\/bridge\/fs-file$)/;

/**
 * Only pages of this computer may use the API. The `Origin` of a page from elsewhere is refused, and so is a
 * `Host` that is not the loopback: a foreign page whose own name was made to resolve to 127.0.0.1 sends no
 * foreign origin, but it can't hide that name.
 */
export const allowLocalPages: RequestHandler = (req, res, next) => {
  const { origin, host } = req.headers;
  if (!isLoopback(`http://${host}`)) return next(refusal());
  if (origin === undefined || FOR_MINI_APPS.test(req.path)) return next();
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

/** Agents add tool servers, and a call of this API counts as the user's. */
export const refuseToolServerCalls: RequestHandler = (req, _res, next) =>
  next(req.get(TOOL_SERVER_HEADER) ? new Refusal(421, 'The workbench is no tool server') : undefined);
