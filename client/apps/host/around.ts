import { promiseTimeout } from '@vueuse/core';
import type { PageReady } from '../../../server/shared/records/appBridge.ts';
import { FRAME_SANDBOX } from './pageAddress.ts';

/**
 * For the frame around a page, from the beginning. Programs may name in their answers who shows them, and a frame without
 * an origin has no name.
 */
export const sandboxAround = (address: string): string | undefined =>
  new URL(address, location.href).origin === location.origin ? FRAME_SANDBOX : undefined;

interface ShownPage {
  address: string;
  /** Where it may go, as sources of a policy. */
  place: string;
  sandbox?: string;
}

interface PageNews {
  onLoad?: () => void;
  /** The page was about to go somewhere else; now it is gone. */
  onLeft?: () => void;
}

/** What the frame around a page says to the workbench. */
interface AroundMessage {
  ns: 'vnxapp-around';
  type: 'load' | 'left';
}

/** What the user has left in a page, as far as the frame around it can tell. */
export interface Traces {
  /** They have clicked or typed there in the last seconds. */
  isActive: boolean;
  /** The time of the last click or tap, or 0. */
  pressedAt: number;
}

/**
 * Shows a page in a frame of ours, whose policy keeps it at its place: the workbench can't tell the page from a website to
 * which it has gone, and would give that all that the app may do. Answers what ends the listening.
 */
export function showPage(
  frame: HTMLIFrameElement,
  { address, place, sandbox = FRAME_SANDBOX }: ShownPage,
  news: PageNews = {},
): () => void {
  const page = {
    address: new URL(address, location.href).href,
    title: frame.title,
    sandbox,
  };
  frame.srcdoc = `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; frame-src ${place} mailto: tel:">
<style>
  :root { color-scheme: ${colorScheme()} }
  body { margin: 0 }
  iframe { display: block; width: 100vw; height: 100vh; border: 0; animation: rest 1s 1000000s }
  iframe:active { animation-name: press }
  @keyframes rest {}
  @keyframes press {}
</style>
<body><script>(${holdPage})(${JSON.stringify(page).replaceAll('<', '\\u003c')})</script>`;

  function hear({ source, data }: MessageEvent<AroundMessage | undefined>): void {
    if (source !== frame.contentWindow || data?.ns !== 'vnxapp-around') return;
    if (data.type === 'load') news.onLoad?.();
    if (data.type === 'left') news.onLeft?.();
  }
  window.addEventListener('message', hear);
  const scheme = new MutationObserver(() => frame.contentWindow?.postMessage(colorScheme(), '*'));
  scheme.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => {
    window.removeEventListener('message', hear);
    scheme.disconnect();
  };
}

/** Through a frame of another scheme, no page would show the ground of the workbench. */
const colorScheme = (): string => getComputedStyle(document.documentElement).colorScheme;

/** Runs in the frame around the page. */
function holdPage({ address, title, sandbox }: { address: string; title: string; sandbox: string }): void {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', sandbox);
  frame.title = title;
  frame.src = address;
  const tell = (message: object) => parent.postMessage({ ns: 'vnxapp-around', ...message }, '*');
  frame.addEventListener('load', () => tell({ type: 'load' }));
  document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
    // Extensions of browsers may try to add other things.
    if (effectiveDirective === 'frame-src') tell({ type: 'left' });
  });
  // No click in a page of another origin is heard here, but it starts another animation, which knows its age.
  const pressedAt = () => {
    const [last] = frame.getAnimations();
    return last && last !== untouched ? Date.now() - Number(last.currentTime ?? 0) : 0;
  };
  window.addEventListener('message', ({ source, data, ports: [port] }) => {
    if (source === parent) {
      if (port)
        port.postMessage({ isActive: navigator.userActivation?.isActive ?? true, pressedAt: pressedAt() });
      else document.documentElement.style.colorScheme = data;
    } else if (source === frame.contentWindow && data?.method === 'ready' && port) {
      const ready: PageReady = { ns: 'vnxapp', method: 'ready' };
      parent.postMessage(ready, '*', [port]);
    }
  });
  // Whoever gives the keyboard to the frame around means the page, which can't take it before that one has it.
  const handOn = () => document.hasFocus() && frame.focus();
  window.addEventListener('focus', () => setTimeout(handOn));
  document.body.append(frame);
  const [untouched] = frame.getAnimations();
}

/** Only a frame without an origin knows more than the workbench itself: others share what is done there. */
export const canTell = (frame: HTMLIFrameElement): boolean =>
  Boolean(frame.srcdoc) && frame.hasAttribute('sandbox');

/** Comes as soon as the page leaves time for it. */
export function findTraces(frame: HTMLIFrameElement): Promise<Traces> {
  const { port1, port2 } = new MessageChannel();
  frame.contentWindow?.postMessage(null, '*', [port2]);
  return new Promise(resolve => {
    port1.onmessage = ({ data }: MessageEvent<Traces>) => {
      port1.close();
      resolve(data);
    };
  });
}

const CHANGE_MS = 500;

/** Comes when the page knows what has changed about its frame, as far as that can be told. */
export async function hearsOfChange(frame: HTMLIFrameElement): Promise<void> {
  // It is told with the next layout.
  frame.getBoundingClientRect();
  if (canTell(frame)) await findTraces(frame);
  else await promiseTimeout(CHANGE_MS);
}

/** Longer than a frame takes that isn't kept from answering. */
const ANSWER_MS = 100;

/** Who uses a page that can't tell has the mouse there. */
const isUsed = async (frame: HTMLIFrameElement): Promise<boolean> =>
  canTell(frame)
    ? ((await Promise.race([findTraces(frame), promiseTimeout(ANSWER_MS)]))?.isActive ?? true)
    : frame.matches(':hover');

const PAUSE_MS = 200;
const LIMIT_MS = 15_000;

/** Waits until the user does nothing in the page that has the keyboard: another one that loads may take it for a moment. */
export async function pauseInPage(): Promise<void> {
  const end = performance.now() + LIMIT_MS;
  for (;;) {
    const frame = document.activeElement;
    if (!(frame instanceof HTMLIFrameElement) || performance.now() > end || !(await isUsed(frame))) return;
    await promiseTimeout(PAUSE_MS);
  }
}
