import type { AppUi } from '../../../server/shared/records/apps.ts';
import { url } from '../../shared/api/request.ts';

/** Without an origin, a page reaches the workbench through the bridge alone. */
export const FRAME_SANDBOX =
  'allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads';

/** For a page that nobody looks at: it opens nothing that the user would see. */
export const UNSEEN_SANDBOX = 'allow-scripts allow-forms';

/** Whether the page is a file among the app's own, which may be missing. */
export const isOwnFile = (ui: AppUi): boolean => ui.type === 'web' && ui.source === 'bundled';

/** Where the page of an app is, unless its programs serve it; another revision is another address. */
export function addressOf(appId: string, ui: AppUi, revision: number): string {
  if (ui.type === 'composed') return url`/vnxapp-runtime/composed.html?app=${appId}&v=${revision}`;
  if (ui.source === 'remote') return ui.entry;
  const address = new URL(`${url`/app-runtime/${appId}/`}${ui.entry.replace(/^\/+/, '')}`, location.href);
  if (revision > 0) address.searchParams.set('v', String(revision));
  return address.href;
}

export const findPage = (address: string): Promise<boolean> =>
  fetch(address, { method: 'HEAD' }).then(
    ({ ok }) => ok,
    () => false,
  );
