const MAX_REDIRECTS = 5;
/** A page of results has some kilobytes. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/** Its sentence is one of ours and holds no key. */
export class SearchError extends Error {}

/** Sends a request and answers the text that came back; a key goes to the host that the user gave it for, and no other. */
export async function exchange(request: Request, hasKey: boolean, signal: AbortSignal): Promise<string> {
  const response = await follow(request, hasKey, signal);
  if (!response.ok) throw new SearchError(`HTTP ${response.status}`);
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of response.body ?? []) {
    bytes += piece.length;
    if (bytes > MAX_ANSWER_BYTES) throw new SearchError('the answer is larger than any search result');
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString();
}

async function follow(request: Request, hasKey: boolean, signal: AbortSignal): Promise<Response> {
  let next = request;
  for (let count = 0; count <= MAX_REDIRECTS; count++) {
    const response = await fetch(next.clone(), { signal, redirect: 'manual' });
    const { status, headers } = response;
    const location = headers.get('location');
    if (status < 300 || status > 399 || !location) return response;
    await response.body?.cancel();
    const target = new URL(location, next.url);
    if (hasKey && !isSameHost(new URL(request.url), target)) {
      throw new SearchError(`redirected to ${target.host}, which doesn't get the key of this source`);
    }
    const isAskedAnew = status === 303 || (status < 303 && next.method === 'POST');
    next = isAskedAnew ? new Request(target, { headers: next.headers }) : new Request(target, next);
  }
  throw new SearchError('too many redirects');
}

const isSameHost = (first: URL, next: URL) =>
  next.host === first.host && !(first.protocol === 'https:' && next.protocol === 'http:');
