import { extname, join } from 'node:path';
import type { Express, Request, RequestHandler, Response } from 'express';
import { PUBLIC_DIR } from '../../config.ts';
import { bridge } from '../../services/apps/index.ts';

/**
 * What the pages of apps consist of: their own files, the script through which they speak to the workbench, and the page
 * that draws composed ones. What isn't there ends here: behind these paths the workbench itself could be framed by any site.
 */
export function setupAppPages(app: Express): void {
  app.get('/vnxapp-sdk.js', (_req, res) => {
    // For pages without an origin.
    res.set('Cross-Origin-Resource-Policy', 'cross-origin');
    send(res, PUBLIC_DIR, 'vnxapp-sdk.js');
  });

  app.use(
    '/vnxapp-runtime',
    forReaders((req, res) => {
      const { app: appId, draft } = req.query;
      const isDraft = draft === '1';
      res.set('Content-Security-Policy', bridge.pagePolicy(appId, { port: portOf(req), isDraft }));
      send(res, join(PUBLIC_DIR, 'vnxapp-runtime'), decode(req.path));
    }),
  );

  app.use(
    '/app-runtime',
    forReaders((req, res) => {
      const [, appId = '', ...names] = req.path.split('/');
      const found = bridge.findPageFile(appId, decode(names.join('/')));
      if (typeof found === 'number') return void res.status(found).end();
      res.set('Content-Security-Policy', bridge.pagePolicy(appId, { port: portOf(req) }));
      if (found.isForModules) {
        res.set('Access-Control-Allow-Origin', '*');
        if (req.get('Sec-Fetch-Dest') === 'script') res.type(scriptType(res, found.path));
      }
      send(res, found.folder, found.path);
    }),
  );
}

/** Pages may have been built with scripts whose names don't say so: browsers run them only if the answer does. */
function scriptType(res: Response, path: string): string {
  const type = res.type(extname(path) || 'bin').get('Content-Type')!;
  return /^application\/(?:octet-stream|node)/.test(type) ? 'text/javascript' : type;
}

const forReaders =
  (answer: (req: Request, res: Response) => void): RequestHandler =>
  (req, res) =>
    req.method === 'GET' || req.method === 'HEAD' ? answer(req, res) : void res.status(404).end();

/** Empty, and so the folder itself, for what can't be read. */
function decode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return '';
  }
}

/** As the page knows it, also behind a development server. */
const portOf = (req: Request): string => new URL(`http://${req.headers.host}`).port || '80';

function send(res: Response, root: string, path: string): void {
  res.sendFile(path || '.', { root, dotfiles: 'ignore' }, error => {
    if (!error || res.headersSent) return;
    const { status } = error as Error & { status?: number };
    res.status(status === 416 ? status : 404).end();
  });
}
