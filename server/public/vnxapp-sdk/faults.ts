import type { PageFault } from '../../shared/records/appBridge.ts';

/** What a page fetches first comes a moment after it. */
const BEGINNING_MS = 5000;
const MOST = 5;

/** Hears what goes wrong while a page loads. Later errors may come of what the user does. */
export function hearFaults(): PageFault[] {
  const faults: PageFault[] = [];
  const over = new AbortController();
  const note = (fault: PageFault) => void (faults.length < MOST && faults.push(fault));

  function onError(event: Event): void {
    if (event.target instanceof HTMLScriptElement) {
      note({ type: 'missing', script: nameOf(event.target) });
    } else if (event instanceof ErrorEvent && !event.message.startsWith('ResizeObserver loop')) {
      // Browsers tell nothing more of an error in a script from another origin, and a page in a frame has none.
      const script = document.currentScript instanceof HTMLScriptElement ? document.currentScript : null;
      note({ type: 'error', message: event.message, script: script && nameOf(script) });
    }
  }
  function onRejection({ reason }: PromiseRejectionEvent): void {
    note({ type: 'error', message: String(reason), script: null });
  }

  const { signal } = over;
  window.addEventListener('error', onError, { capture: true, signal });
  window.addEventListener('unhandledrejection', onRejection, { signal });
  window.addEventListener('load', () => setTimeout(() => over.abort(), BEGINNING_MS));
  return faults;
}

/** As its author has written it; empty for one that stands in the page, and may import others. */
const nameOf = (script: HTMLScriptElement): string => script.getAttribute('src') ?? '';
