/** The pages of mini apps, and what those load. */
const APP_FILES = /^\/(app-runtime\/|vnxapp-runtime\/|vnxapp-sdk\.js$)/;

/**
 * Whether an embedded page may load something. The workbench itself is open to whoever reaches it from this computer: an
 * agent that opened it could give itself every right.
 */
export function mayLoad(address: string, port: number | null): boolean {
  const url = URL.parse(address);
  const isOwn = url && ['127.0.0.1', 'localhost'].includes(url.hostname) && url.port === String(port);
  return !isOwn || APP_FILES.test(url.pathname);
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
