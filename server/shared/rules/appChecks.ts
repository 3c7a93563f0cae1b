import type { AppCheck, AppUi, AppVerification, PageFinding } from '../records/apps.ts';

/** All that an app declares to prove itself, wherever it stands. */
export function checksOf(declared: AppVerification | null | undefined): AppCheck[] {
  const { checks, page } = declared ?? {};
  const onPage = (Array.isArray(page) ? page : []).map(({ id, selector, text, expect = {} }) => ({
    ...{ id, kind: 'ui' as const, selector: selector || 'body' },
    ...(text && { text }),
    expect,
  }));
  return [...(Array.isArray(checks) ? checks : []), ...onPage];
}

/** Those that say what has to be on its page. */
export const pageChecksOf = (declared: AppVerification | null | undefined): AppCheck[] =>
  checksOf(declared).filter(({ kind }) => kind === 'ui');

/** Whether the workbench can look at what is on a page: into other frames it can't see. */
export const canLookAt = (ui: AppUi | null): boolean =>
  ui?.type === 'composed' || (ui?.type === 'web' && (ui.renderer === 'webview' || ui.source === 'bundled'));

/**
 * The same checks, each where it belongs. What has to be on a page in a frame stands apart: earlier versions refuse an
 * app that has it among the others.
 */
export function placeChecks({ checks, page = [] }: AppVerification, ui: AppUi | null): AppVerification {
  const isInView = ui?.type === 'web' && ui.renderer === 'webview';
  const isApart = ({ kind }: AppCheck) => kind === 'ui' && !isInView && canLookAt(ui);
  const all = [...page, ...checks.filter(isApart)];
  return { checks: checks.filter(check => !isApart(check)), ...(all.length > 0 && { page: all }) };
}

/** As much of a document as it takes to look for something. */
interface Page {
  body: Place;
  querySelector: (selector: string) => Place | null;
}
interface Place {
  textContent: string | null;
  querySelectorAll: (selector: string) => Iterable<Place>;
}

/** Looks for what has to be on a page. It also goes there as text, so it uses nothing from around it. */
export function findOnPage(page: Page, checks: AppCheck[]): PageFinding[] {
  return checks.map(({ id, selector, text, expect }) => {
    try {
      const found = selector ? page.querySelector(selector) : page.body;
      if (!found || expect.present === false) return { id, passed: !found && expect.present === false };
      let shown = found.textContent ?? '';
      for (const code of found.querySelectorAll('script, style')) {
        shown = shown.replace(code.textContent ?? '', '');
      }
      return { id, passed: shown.includes(text || expect.includes || '') };
    } catch (error) {
      return { id, passed: false, message: (error as Error).message };
    }
  });
}

interface DrawnPage {
  body: (Drawn & { innerText: string; querySelectorAll: (selector: string) => Iterable<Drawn> }) | null;
  defaultView: { getComputedStyle(element: Drawn): { backgroundImage: string } } | null;
}
interface Drawn {
  checkVisibility: (how: { visibilityProperty: boolean }) => boolean;
  getBoundingClientRect: () => { width: number; height: number };
  matches: (selector: string) => boolean;
  localName: string;
  shadowRoot: unknown;
}

/** Whether there is nothing to see on a page: no text, field, picture or drawing. It goes there as text, too. */
export function isBlank({ body, defaultView }: DrawnPage): boolean {
  // biome-ignore lint/performance/useDomNodeTextContent: what isn't shown can't be seen
  if (!body || body.innerText.trim()) return !body;
  const THINGS = 'input, textarea, select, button, img, svg, canvas, video, audio, iframe, object, embed';
  return ![body, ...body.querySelectorAll('*')].some(element => {
    if (!element.checkVisibility({ visibilityProperty: true })) return false;
    const { width, height } = element.getBoundingClientRect();
    if (width === 0 || height === 0) return false;
    const isPainted = defaultView?.getComputedStyle(element).backgroundImage !== 'none';
    // What an element of the page's own has drawn in itself may be closed to others.
    const isOwn = element.shadowRoot !== null || element.localName.includes('-');
    return element.matches(THINGS) || isOwn || isPainted;
  });
}
