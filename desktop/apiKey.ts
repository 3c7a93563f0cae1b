import type { OnBeforeSendHeadersListenerDetails, Session } from 'electron';

/**
 * The window has no place where the user could give the page its key, so the shell adds it to what the page asks its
 * backend. What is framed in the page, such as mini apps, gets none, but for the pictures and films of the app itself.
 */
export function addApiKey({ webRequest }: Pick<Session, 'webRequest'>, port: number, key: string): void {
  const urls = [`http://127.0.0.1:${port}/*`];
  webRequest.onBeforeSendHeaders({ urls }, (request, send) =>
    send({ requestHeaders: headersOf(request, key) }),
  );
}

type Request = Pick<OnBeforeSendHeadersListenerDetails, 'frame' | 'requestHeaders' | 'url'>;

export function headersOf({ frame, requestHeaders, url }: Request, key: string): Record<string, string> {
  if (frame?.parent && !isOwnFile(new URL(url), URL.parse(frame.url))) return requestHeaders;
  const others = Object.entries(requestHeaders).filter(([name]) => name.toLowerCase() !== 'authorization');
  return { ...Object.fromEntries(others), Authorization: `Bearer ${key}` };
}

/** Whether the page of an app asks for a file of the same app, which the backend examines. */
function isOwnFile(file: URL, page: URL | null): boolean {
  const [, ofFile] = /^\/api\/apps\/([^/]+)\/bridge\/fs-file$/.exec(file.pathname) ?? [];
  if (!ofFile || page?.host !== file.host) return false;
  const [, ofPage] = /^\/app-runtime\/([^/]+)\//.exec(page.pathname) ?? [];
  return page.pathname === '/vnxapp-runtime/composed.html'
    ? page.searchParams.get('app') === decodeURIComponent(ofFile)
    : ofPage === ofFile;
}
