/** The pages of mini apps, and what those load. */
const APP_FILES = /^\/(app-runtime\/|vnxapp-runtime\/|vnxapp-sdk\.js$)/;

/** Where an embedded view stores what it keeps, and what it shows first. */
export interface ViewPlace {
  partition: string;
  src: string;
}

const appIn = (path = '') => /^\/app-runtime\/([^/]*)/.exec(path)?.[1];

/** Whether a view may load the files of this app: that of an app only its own, while a chat's browser shows any. */
function mayLoadApp(appId: string, { partition, src }: ViewPlace): boolean {
  if (partition.startsWith('vnxapp-draft-')) return appIn(URL.parse(src)?.pathname) === appId;
  return !partition.startsWith('persist:vnxapp-') || partition.split('@')[0] === `persist:vnxapp-${appId}`;
}

/**
 * Whether an embedded page may load something. The workbench itself is open to whoever reaches it from this computer: an
 * agent that opened it could give itself every right.
 */
export function mayLoad(address: string, port: number | null, place: ViewPlace): boolean {
  const url = URL.parse(address);
  const isOwn = url && ['127.0.0.1', 'localhost'].includes(url.hostname) && url.port === String(port);
  if (!isOwn) return true;
  const appId = appIn(url.pathname);
  return APP_FILES.test(url.pathname) && (appId === undefined || mayLoadApp(appId, place));
}

/**
 * Elsewhere the policy of an app's page makes it a stranger to the workbench. An embedded view has a place of its own for
 * each app, in which the page needs its cookies and storage.
 */
export function withoutSandbox(headers: Record<string, string[]>): Record<string, string[]> {
  const policies = Object.entries(headers).map(([name, values]) =>
    name.toLowerCase() === 'content-security-policy'
      ? [name, values.map(policy => policy.replace(/;?\s*sandbox\b[^;]*/, ''))]
      : [name, values],
  );
  return Object.fromEntries(policies);
}
