import type {
  EditorAction,
  InitPayload,
  PageFault,
  PageRequest,
  RenderStatus,
} from '../../../../server/shared/records/appBridge.ts';
import type { AppCheck, AppRecord, PageFinding } from '../../../../server/shared/records/apps.ts';
import { appBridgeApi } from '../../../shared/api/appBridge.ts';
import { clientI18n, translate as t } from '../../../shared/i18n.ts';
import { KEYBOARD_BACK } from '../../../shared/keyboard/keyboardGuard.ts';
import { desktopBridge } from '../../../shared/platform/desktopBridge.ts';
import { inTime, PageFailure } from '../../../shared/platform/webView.ts';
import { describeFault } from './fault.ts';
import { callMethod } from './methods.ts';
import { type AskUser, type HostedPage, plain } from './page.ts';

interface BridgeHooks {
  /** The page as it is being written; without it, the stored one is shown. */
  draft?: () => Pick<InitPayload, 'schema' | 'componentSources'>;
  /** The page is the canvas of the editor. */
  editor?: { selected: () => string; onAction: (action: EditorAction) => void };
  askUser: AskUser;
  /** Nobody looks at the page. */
  isUnseen?: boolean;
  /** Another document takes the place of the one before, whose questions nobody needs to answer. */
  onDocumentChange: () => void;
  /** What a composed page says about itself. */
  onUiStatus: (status: Partial<RenderStatus>) => void;
}

const LOOK_MS = 5000;
const pageSilent = () => new PageFailure('PAGE_SILENT', t('apps.container.pageSilent'));

/** Gives the documents of a frame what they ask for, one after the other, each over a channel of its own. */
export function createAppBridgeHost(frame: HTMLIFrameElement, app: () => AppRecord, hooks: BridgeHooks) {
  let page: ReturnType<typeof hostPage> | null = null;

  function onMessage({ source, data, ports: [port] }: MessageEvent): void {
    if (source !== frame.contentWindow || data?.ns !== 'vnxapp' || data.method !== 'ready' || !port) return;
    page?.end();
    hooks.onDocumentChange();
    page = hostPage(port, app, hooks);
  }

  window.addEventListener('message', onMessage);
  const goOn = (event: Event) => {
    if (!page) return;
    event.preventDefault();
    page.goOn();
  };
  frame.addEventListener(KEYBOARD_BACK, goOn);
  return {
    /** Looks for what has to be on the page, which can tell only if it has the script of the bridge. */
    async look(checks: AppCheck[]): Promise<PageFinding[]> {
      if (checks.length === 0) return [];
      if (!page) throw pageSilent();
      return page.look(checks);
    },
    /** What is wrong with the page; nothing where nobody can tell. */
    inspect: async (): Promise<PageFault[]> => (await page?.inspect().catch(() => [])) ?? [],
    /** Whether its user has typed something that stands there; undefined where nobody can tell. */
    isTyped: async (): Promise<boolean | undefined> => page?.isTyped().catch(() => undefined),
    destroy(): void {
      window.removeEventListener('message', onMessage);
      frame.removeEventListener(KEYBOARD_BACK, goOn);
      page?.end();
      hooks.onDocumentChange();
    },
  };
}

/** Answers one document, until that ends. */
function hostPage(port: MessagePort, app: () => AppRecord, hooks: BridgeHooks) {
  const end = new AbortController();
  const { id: appId } = app();
  const page: HostedPage = {
    id: crypto.randomUUID(),
    app,
    api: appBridgeApi(appId, end.signal),
    gone: end.signal,
    isDraft: Boolean(hooks.draft),
    isUnseen: hooks.isUnseen === true,
    askUser: hooks.askUser,
  };
  const post = (message: object) => port.postMessage({ ns: 'vnxapp', ...message });

  async function answer({ id, method, args }: PageRequest): Promise<void> {
    try {
      const result = await callMethod(page, method, args ?? {}, chunk => post({ id, chunk }));
      post({ id, ok: true, result: result ?? null });
    } catch (error) {
      post({ id, ok: false, error: describeFault(error) });
    }
  }

  port.onmessage = ({ data }) => {
    if (data?.ns === 'vnxapp-editor') hooks.editor?.onAction(data);
    if (data?.ns !== 'vnxapp') return;
    if (data.type === 'ui-status') hooks.onUiStatus(data.status ?? {});
    else if (data.id && data.method) void answer(data);
  };
  void describe(page, hooks).then(payload => post({ type: 'init', payload }));
  // It stays open while the user changes the colours, or the evening does.
  const appearance = new MutationObserver(() => post({ type: 'theme', theme: readThemeColors() }));
  appearance.observe(document.documentElement, { attributeFilter: ['data-theme', 'data-accent'] });

  /** A page may answer whatever it likes. */
  function ask(message: object): Promise<unknown> {
    const { port1, port2 } = new MessageChannel();
    const answer = new Promise(resolve => {
      port1.onmessage = ({ data }) => resolve(data);
    });
    port.postMessage({ ns: 'vnxapp', ...message }, [port2]);
    return inTime(answer, LOOK_MS, pageSilent).finally(() => port1.close());
  }

  return {
    async look(checks: AppCheck[]): Promise<PageFinding[]> {
      const found = await ask({ type: 'look', checks: plain(checks) });
      return checks.map(({ id }, at) => ({ id, passed: Array.isArray(found) && found[at]?.passed === true }));
    },
    goOn: () => post({ type: 'go-on' }),
    isTyped: async (): Promise<boolean> => (await ask({ type: 'typed' })) === true,
    async inspect(): Promise<PageFault[]> {
      const faults = await ask({ type: 'inspect' });
      // The cards of a composed page are something to see.
      const isComposed = app().ui?.type === 'composed';
      return Array.isArray(faults) ? faults.filter(({ type }) => !isComposed || type !== 'blank') : [];
    },
    end(): void {
      end.abort();
      appearance.disconnect();
      port.close();
      desktopBridge.cancelAppLocalFiles?.(appId, page.id).catch(() => {});
    },
  };
}

async function describe({ app, api }: HostedPage, { draft, editor }: BridgeHooks): Promise<InitPayload> {
  const { id, title, granted, ui } = app();
  const isComposed = ui?.type === 'composed';
  return {
    app: { id, title },
    permissions: plain(granted),
    theme: readThemeColors(),
    locale: clientI18n.global.locale.value,
    ...(draft
      ? { ...plain(draft()), draft: true }
      : isComposed && {
          schema: await api.uiSchema().catch(error => ({ __error: describeFault(error).message })),
        }),
    ...(editor && { editor: true, selected: editor.selected() }),
  };
}

const THEME_COLOR_KEYS = [
  ...['bg', 'surface', 'surface-raised', 'text-primary', 'text-secondary', 'text-muted'],
  ...['border', 'border-subtle', 'accent', 'accent-hover', 'accent-dim'],
];

/** The colours that the workbench wears. */
function readThemeColors(): Record<string, string> {
  const style = getComputedStyle(document.documentElement);
  return Object.fromEntries(
    THEME_COLOR_KEYS.map(key => [key, style.getPropertyValue(`--color-${key}`).trim()]),
  );
}
