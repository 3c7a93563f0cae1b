import type { PageFault } from '../../shared/records/appBridge.ts';

/** What a page fetches first comes a moment after it. */
const BEGINNING_MS = 5000;
const MOST = 5;
/** As the browsers call it, whatever the reason. */
const FETCH_FAILED = /TypeError: (Failed to fetch|NetworkError|Load failed)/;

/** Hears what goes wrong while a page loads. Later errors may come of what the user does. */
export function hearFaults(): PageFault[] {
  const faults: PageFault[] = [];
  const over = new AbortController();
  function note(fault: PageFault): void {
    if (faults.length < MOST) faults.push(fault);
    explain();
  }

  function onError(event: Event): void {
    if (event.target instanceof HTMLScriptElement) {
      note({ type: 'missing', script: nameOf(event.target) });
    } else if (event instanceof ErrorEvent && !event.message.startsWith('ResizeObserver loop')) {
      // Browsers tell nothing more of an error in a script from another origin, and a page in a frame has none.
      const script = document.currentScript instanceof HTMLScriptElement ? document.currentScript : null;
      const isMuted = !script && event.message === 'Script error.';
      const name = script ? nameOf(script) : isMuted ? mutedScripts() : null;
      note({ type: 'error', message: event.message, script: name });
    }
  }
  function onRejection({ reason }: PromiseRejectionEvent): void {
    note({ type: 'error', message: inWords(reason), script: null });
  }

  /** What the page has tried to fetch although its app may not. */
  let refused = '';
  function onViolation({ effectiveDirective, blockedURI }: SecurityPolicyViolationEvent): void {
    if (effectiveDirective !== 'connect-src') return;
    refused = blockedURI.replace(new URL('.', location.href).href, '');
    explain();
  }
  /** Why it has failed comes before or after the error. */
  function explain(): void {
    const at = faults.findIndex(fault => fault.type === 'error' && FETCH_FAILED.test(fault.message));
    if (refused && at >= 0) faults[at] = { type: 'refused', address: refused };
  }

  const { signal } = over;
  document.addEventListener('securitypolicyviolation', onViolation, { signal });
  window.addEventListener('error', onError, { capture: true, signal });
  window.addEventListener('unhandledrejection', onRejection, { signal });
  window.addEventListener('load', () => setTimeout(() => over.abort(), BEGINNING_MS));
  return faults;
}

/** As its author has written it; empty for one that stands in the page, and may import others. */
const nameOf = (script: HTMLScriptElement): string => script.getAttribute('src') ?? '';

/** Those of which browsers tell nothing: an error in what they do later may be of any. */
const mutedScripts = (): string =>
  [...document.querySelectorAll<HTMLScriptElement>('script[src]:not([type=module], [src$="/vnxapp-sdk.js"])')]
    .map(nameOf)
    .join(', ');

/** Whatever a page throws. */
function inWords(reason: unknown): string {
  const text = String(reason);
  return text === '[object Object]' ? JSON.stringify(reason) : text;
}
