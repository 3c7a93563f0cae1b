import { getJob } from '../../../models/job.ts';
import { effectiveGrants } from '../permissions/index.ts';

/** Without `allow-same-origin`: a page that is opened by itself would otherwise be one of the workbench. */
const SANDBOX =
  'sandbox allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads';

interface PageOptions {
  /** The backend's port as the page knows it. */
  port: string;
  /** A draft runs the texts of its components from memory. */
  isDraft?: boolean;
}

/** What the page of an app may load, and that it is a stranger to the workbench. The page of no app has no rights. */
export function pagePolicy(appId: unknown, { port, isDraft }: PageOptions): string {
  const app = typeof appId === 'string' ? getJob(appId) : null;
  const own = `http://localhost:${port} http://127.0.0.1:${port}`;
  const isOnline = app !== null && effectiveGrants(app).network;
  return [
    "default-src 'none'",
    `script-src ${own} 'unsafe-inline'${isDraft ? ' blob:' : ''}`,
    `style-src ${own} 'unsafe-inline'`,
    `img-src ${own} data: https:`,
    `media-src ${own} https:`,
    `font-src ${own} data:`,
    `connect-src ${isOnline ? `${own} https:` : "'none'"}`,
    SANDBOX,
  ].join('; ');
}
