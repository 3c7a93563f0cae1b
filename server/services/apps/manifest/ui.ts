import { isRecord } from '../../../shared/isRecord.ts';
import type { AppUi, WebUi } from '../../../shared/records/apps.ts';

/** The page of an app; null when it has none. One of an unknown type stays as it is, for the validator to refuse. */
export function normalizeUi(ui: unknown, runtime: unknown): AppUi | null {
  if (ui === undefined || ui === null) return null;
  const { type, source, entry, renderer } = isRecord(ui) ? ui : {};
  const path = (entry ?? '') as string;
  if (type === 'composed') return { type, entry: path || 'ui/app.json' };
  if (type === 'web') {
    const web = { source, entry: path || (source === 'runtime' ? '/' : ''), renderer: renderer || 'iframe' };
    return { type, ...web } as WebUi;
  }
  // Two older forms.
  if (type === 'external') {
    const isRemote = /^https?:\/\//.test(path);
    return { type: 'web', source: isRemote ? 'remote' : 'bundled', entry: path, renderer: 'iframe' };
  }
  if (type === 'browser') {
    const isServed = Boolean(runtime) && String(path).startsWith('/');
    return { type: 'web', source: isServed ? 'runtime' : 'remote', entry: path, renderer: 'webview' };
  }
  return structuredClone(ui) as AppUi;
}

/** Some sites refuse to be shown there, and nobody can tell. */
export const isWebsiteInFrame = (ui: AppUi | null): boolean =>
  ui?.type === 'web' && ui.source === 'remote' && ui.renderer !== 'webview';

/** Whether a page is declared in the form that only newer workbenches know. */
export const isV5Ui = (ui: unknown): boolean => isRecord(ui) && ui.type === 'web';
