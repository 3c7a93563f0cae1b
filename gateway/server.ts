/*
 * Answers chat-completions requests over HTTP: it checks the caller's key, looks up the model the
 * request names and hands the request on by the protocol of that model's vendor. Apart from the
 * health check, a request runs through `answer`, where a refusal is a thrown GatewayError. The
 * single catch in the server's callback turns what was thrown into a JSON error. The model lookup
 * is built once and shared by all requests.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { GatewayConfig } from './configFile.ts';
import { GatewayError, indexModels, type Model } from './models.ts';
import { passOn } from './passOn.ts';
import type { RequestBody } from './refusedParameters.ts';

/** Serves the configured models over the chat-completions protocol. */
export function createGateway(config: GatewayConfig): Server {
  const findModel = indexModels(config);

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    // The key comes before the address and the body, so without it a caller gets 401 for any path
    // and no body is read.
    if (req.headers.authorization !== `Bearer ${config.masterKey}`) {
      throw new GatewayError(401, 'The model gateway does not know this key');
    }
    // The url includes the query, so '/v1/chat/completions?x=1' gets 404 as well.
    if (req.method !== 'POST' || req.url !== '/v1/chat/completions') {
      throw new GatewayError(404, 'The model gateway has no such address');
    }
    const request = await readRequest(req);
    const model = findModel(String(request['model']));
    // The vendor's connection ends with the caller's.
    const left = new AbortController();
    // The response also closes after an ordinary end, so the abort comes then too, not only when a
    // caller leaves early.
    res.once('close', () => left.abort());
    await ask(model, request, res, left.signal);
  }

  return createServer((req, res) => {
    if (req.url === '/health/liveliness') {
      res.end('alive');
      return;
    }
    answer(req, res).catch(error => {
      // An answer that has begun can only break off.
      if (res.headersSent || res.closed) res.destroy();
      else sendError(res, error);
    });
  });
}

async function ask(
  model: Model,
  request: RequestBody,
  res: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const { protocol } = model.vendor;
  if (protocol === 'openai') {
    await passOn(model, request, res, signal);
  } else {
    // Most people need no library of a vendor.
    const { translate } = await import('./translate/index.ts');
    await translate(model, protocol, request, res, signal);
  }
}

async function readRequest(req: IncomingMessage): Promise<RequestBody> {
  const chunks: Buffer[] = [];
  // Pieces are joined before they are decoded, since a character may be split between two. A
  // failed read is thrown from here, outside the try, and isn't told as invalid JSON.
  for await (const chunk of req) chunks.push(chunk);
  try {
    return JSON.parse(Buffer.concat(chunks).toString());
  } catch {
    throw new GatewayError(400, 'The request is not valid JSON');
  }
}

function sendError(res: ServerResponse, error: Error): void {
  const { status, message, code } =
    error instanceof GatewayError
      ? error
      : new GatewayError(500, `The model gateway failed: ${error.message}`);
  // Only the kind of a failure is logged: its text may quote keys or what was said.
  console.error(`[gateway] request failed: ${status} ${error.name}`);
  // `type` carries the error's own code and `code` the HTTP status.
  res
    .writeHead(status, { 'Content-Type': 'application/json' })
    .end(JSON.stringify({ error: { message, type: code, code: status } }));
}
