import type { OnBeforeSendHeadersListenerDetails, Session } from 'electron';

/**
 * The window has no place where the user could give the page its key, so the shell adds it to what the page asks its
 * backend. What is framed in the page, such as mini apps, gets none.
 */
export function addApiKey({ webRequest }: Pick<Session, 'webRequest'>, port: number, key: string): void {
  const urls = [`http://127.0.0.1:${port}/*`];
  webRequest.onBeforeSendHeaders({ urls }, (request, send) =>
    send({ requestHeaders: headersOf(request, key) }),
  );
}

export function headersOf(
  { frame, requestHeaders }: Pick<OnBeforeSendHeadersListenerDetails, 'frame' | 'requestHeaders'>,
  key: string,
): Record<string, string> {
  if (frame?.parent) return requestHeaders;
  const others = Object.entries(requestHeaders).filter(([name]) => name.toLowerCase() !== 'authorization');
  return { ...Object.fromEntries(others), Authorization: `Bearer ${key}` };
}
