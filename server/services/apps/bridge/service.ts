/*
 * Carries a page's request to the program of its app and brings back status, type and body.
 * askOwnService has readWish check and normalize the wish, makes sure that the program runs, and
 * hands the request to askService with the base URL it got. Both directions are limited to 10 MiB,
 * and failures become faults with a code.
 */
import { OutsideFault, readBytes } from '../../../shared/outside/index.ts';
import type { ServiceAnswer } from '../../../shared/records/appBridge.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { awaitsUser, ensureRunning } from '../programs/index.ts';
import { fault, faultInWords } from './faults.ts';

const MAX_BYTES = 10 * 1024 ** 2;
const MAX_PATH_LENGTH = 8192;
const PATIENCE_MS = 30_000;
const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

interface ServiceWish {
  path?: unknown;
  method?: unknown;
  body?: unknown;
}

/** Passes a request of the app's page on to the app's own program, and nowhere else. */
export async function askOwnService(app: Job, wish: ServiceWish): Promise<ServiceAnswer> {
  if (!app.appMeta?.runtime) throw fault('INVALID_ARGUMENT', 'noService');
  // Checked before ensureRunning, so a malformed wish is refused without touching the program.
  const request = readWish(wish);
  if (awaitsUser(app)) throw fault('UPSTREAM_ERROR', 'serviceNotReady');
  const { status, baseUrl, error } = await ensureRunning(app);
  if (status === 'running' && baseUrl) return askService(baseUrl, request);
  throw error ? faultInWords('UPSTREAM_ERROR', error) : fault('UPSTREAM_ERROR', 'serviceNotReady');
}

interface ServiceRequest {
  path: string;
  method: string;
  body?: string;
  contentType?: string;
}

export function readWish({ path, method, body }: ServiceWish): ServiceRequest {
  // One leading slash, then neither a second slash, a backslash nor a control character. `//host/`
  // and `/\host` would otherwise replace the host when the URL is resolved.
  const isPath = typeof path === 'string' && /^\/(?!\/)[^\\\0-\x1f]*$/.test(path);
  if (!isPath || path.length > MAX_PATH_LENGTH) throw fault('INVALID_ARGUMENT', 'servicePath');
  const verb = String(method || 'GET').toUpperCase();
  if (!METHODS.includes(verb)) throw fault('INVALID_ARGUMENT', 'serviceMethod');
  // fetch throws when a GET carries a body, so one sent along is dropped without a fault.
  if (body === undefined || body === null || verb === 'GET') return { path, method: verb };

  const isText = typeof body === 'string';
  const text = isText ? body : JSON.stringify(body);
  // Counts bytes, not characters: a text of 4 million Chinese characters takes 12 million bytes in
  // UTF-8 and is refused.
  if (Buffer.byteLength(text) > MAX_BYTES) throw fault('INVALID_ARGUMENT', 'serviceBodyTooLarge');
  const contentType = isText ? 'text/plain; charset=utf-8' : 'application/json';
  return { path, method: verb, body: text, contentType };
}

/** Nothing of the page or the workbench goes along, and no redirect is followed. */
export async function askService(baseUrl: string, request: ServiceRequest): Promise<ServiceAnswer> {
  const address = new URL(request.path, baseUrl);
  // Compares the resolved address itself, so the rule doesn't rest on the pattern in readWish
  // alone.
  if (address.origin !== new URL(baseUrl).origin) throw fault('INVALID_ARGUMENT', 'serviceLeft');
  // The page gets a redirect as a plain answer with its 3xx status. The time limit also covers
  // reading the body below, so 30 seconds are for the whole exchange.
  const response = await fetch(address, {
    method: request.method,
    headers: {
      Accept: 'application/json, text/plain, text/html',
      ...(request.contentType && { 'Content-Type': request.contentType }),
    },
    body: request.body,
    redirect: 'manual',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  // An OutsideFault from reading becomes the fault for answers that are too large; other errors,
  // such as a timeout, pass on unchanged.
  const bytes = await readBytes(response, MAX_BYTES).catch(error => {
    throw error instanceof OutsideFault ? fault('UPSTREAM_ERROR', 'serviceAnswerTooLarge') : error;
  });
  const contentType = response.headers.get('content-type') ?? '';
  const text = new TextDecoder().decode(bytes);
  const body = contentType.includes('application/json') ? parsed(text) : text;
  return { status: response.status, contentType, body };
}

/**
 * Falls back to the raw text, so a program's broken JSON still reaches the page.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
