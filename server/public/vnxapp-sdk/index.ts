/*
 * Gives a page window.vnx, a bridge over one end of a new channel, and hands the other end to the
 * parent window together with the ready message.
 */
import type { PageReady } from '../../shared/records/appBridge.ts';
import { openBridge } from './bridge.ts';
import { hearFaults } from './faults.ts';
import { followTyping } from './typing.ts';
import { openWebsitesOutside } from './websites.ts';

declare global {
  interface Window {
    vnx?: ReturnType<typeof openBridge>;
  }
}

// A page may include the script twice.
if (!window.vnx) {
  const channel = new MessageChannel();
  window.vnx = openBridge(channel.port1, hearFaults(), followTyping());
  const ready: PageReady = { ns: 'vnxapp', method: 'ready' };
  window.parent.postMessage(ready, '*', [channel.port2]);
  openWebsitesOutside();
}
