import { translate as t } from '../shared/i18n.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { useToast } from '../shared/toast.ts';

/**
 * A page that stayed open while the workbench was updated can't load its further parts any more. The user decides when
 * it is loaded anew, as they may be writing.
 */
export function tellUpdate(): () => void {
  return sseBus.follow({}, { onReconnected: compare });
}

async function compare(): Promise<void> {
  const script = document.querySelector('script[type=module]')?.getAttribute('src');
  const page = await readPage().catch(() => null);
  if (script && page && !page.includes(script)) useToast().toast.warn(t('app.updated'), 0);
}

async function readPage(): Promise<string | null> {
  const response = await fetch('/');
  return response.ok ? response.text() : null;
}
