import { openBridge } from './bridge.ts';

declare global {
  interface Window {
    vnx?: ReturnType<typeof openBridge>;
  }
}

// A page may include the script twice.
if (!window.vnx) {
  const channel = new MessageChannel();
  window.vnx = openBridge(channel.port1);
  window.parent.postMessage({ ns: 'vnxapp', method: 'ready' }, '*', [channel.port2]);
}
