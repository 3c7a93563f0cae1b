import { currentBranding, takeBrand, trayIcon, windowIcon } from './brand.ts';
import { DATA_DIR } from './config.ts';
import { refreshMenus } from './menu/index.ts';
import { getTray } from './tray.ts';
import { watchFile } from './watchFile.ts';
import { getWindow } from './window.ts';

/** A change comes as several events. */
const SETTLED_MS = 75;

/** Shows the brand that a company server has just given, wherever the old one stands. */
async function applyRuntimeBranding(): Promise<void> {
  await takeBrand();
  const { title } = currentBranding();
  const [window, tray] = [getWindow(), getTray()];
  window?.setTitle(title);
  tray?.setToolTip(title);
  refreshMenus();
  if (process.platform === 'darwin') return;
  window?.setIcon(windowIcon());
  tray?.setImage(trayIcon());
}

/** The file that names the brand changes last, after its pictures. */
export function watchBranding(): void {
  let timer: NodeJS.Timeout | undefined;
  const apply = () =>
    applyRuntimeBranding().catch(error => console.warn('[Shell] Brand update failed', error));
  watchFile(DATA_DIR, 'morlith.json', '[Shell] Brand watch unavailable', () => {
    clearTimeout(timer);
    timer = setTimeout(apply, SETTLED_MS);
  });
}
