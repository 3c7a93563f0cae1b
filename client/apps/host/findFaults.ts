import type { PageFault } from '../../../server/shared/records/appBridge.ts';
import { translate as t } from '../../shared/i18n.ts';

/** What the scripts of a page do first comes right after it. */
const SETTLING_MS = 300;
/** A page may draw only what it has fetched. */
const PATIENCE_MS = 5000;
const PAUSE_MS = 200;
/** So long its own script listens for errors; the last of them may be on its way. */
const LISTENING_MS = 5200;

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

/** What is wrong with a page that has just loaded, for its author. */
export async function findFaults(inspect: () => Promise<PageFault[]>): Promise<string[]> {
  const end = Date.now() + PATIENCE_MS;
  await pause(SETTLING_MS);
  for (;;) {
    const faults = await inspect();
    const isWaiting = faults.length === 1 && faults[0]?.type === 'blank';
    if (!isWaiting || Date.now() > end) return faults.map(inWords);
    await pause(PAUSE_MS);
  }
}

/** The same once all has been heard: a page may break as soon as its program has answered. */
export async function hearOut(inspect: () => Promise<PageFault[]>): Promise<string[]> {
  await Promise.all([pause(LISTENING_MS), findFaults(inspect)]);
  return (await inspect()).map(inWords);
}

/** Pages may say whatever they like. */
function inWords(fault: PageFault): string {
  if (fault?.type === 'blank') return t('apps.container.blank');
  if (fault?.type === 'refused') return t('apps.container.fetchRefused', { address: String(fault.address) });
  const name = String(fault?.script || '');
  if (fault?.type === 'missing') {
    return name ? t('apps.container.scriptMissing', { name }) : t('apps.container.importMissing');
  }
  return [name, String(fault?.message ?? '')].filter(Boolean).join(': ');
}
