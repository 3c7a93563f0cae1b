import type { PageReady } from '../../shared/records/appBridge.ts';
import { openBridge } from './bridge.ts';
import { hearFaults } from './faults.ts';
import { noteTyping } from './typing.ts';
import { openWebsitesOutside } from './websites.ts';

declare global {
  interface Window {
    vnx?: ReturnType<typeof openBridge>;
  }
}

// A page may include the script twice.
if (!window.vnx) {
  const channel = new MessageChannel();
  window.vnx = openBridge(channel.port1, hearFaults(), noteTyping());
  const ready: PageReady = { ns: 'vnxapp', method: 'ready' };
  window.parent.postMessage(ready, '*', [channel.port2]);
  openWebsitesOutside();
}
