import type { AppRecord, PageStatus } from '../../../server/shared/records/apps.ts';
import { api } from '../../shared/api/index.ts';
import { webPages } from '../../shared/platform/desktopBridge.ts';
import { isWebview } from './web/appPage.ts';

const SETTLE_MS = 100;

/** By then a page that takes the keyboard as soon as it is there has given it back. */
export const pageSettles = () => new Promise(resolve => setTimeout(resolve, SETTLE_MS));

/** Tells whoever waits for an app what its page is like. */
export async function tellOpened(app: AppRecord, openId: string, page: PageStatus): Promise<void> {
  // The desktop application may be among the others, which can show it.
  if (!webPages && isWebview(app) && (await api.countPages()) > 1) return;
  const ok = page.loaded || page.unverified === true;
  // Nobody else would tell them; after a minute they know without it.
  await api
    .appOpenReady(app.id, { openId, ok, ...(!ok && { error: page.errors.join('；') }), page })
    .catch(() => {});
}
