import type {
  EditorAction,
  InitPayload,
  PageRequest,
  RenderStatus,
} from '../../../../server/shared/records/appBridge.ts';
import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import { appBridgeApi } from '../../../shared/api/appBridge.ts';
import { desktopBridge } from '../../../shared/desktopBridge.ts';
import { clientI18n } from '../../../shared/i18n.ts';
import { describeFault } from './fault.ts';
import { callMethod } from './methods.ts';
import { type AskUser, type HostedPage, plain } from './page.ts';

interface BridgeHooks {
  /** The page as it is being written; without it, the stored one is shown. */
  draft?: () => Pick<InitPayload, 'schema' | 'componentSources'>;
  /** The page is the canvas of the editor. */
  editor?: { selected: () => string; onAction: (action: EditorAction) => void };
  askUser: AskUser;
  /** Another document takes the place of the one before, whose questions nobody needs to answer. */
  onDocumentChange: () => void;
  /** What a composed page says about itself. */
  onUiStatus: (status: Partial<RenderStatus>) => void;
}

/** Gives the documents of a frame what they ask for, one after the other, each over a channel of its own. */
export function createAppBridgeHost(frame: HTMLIFrameElement, app: () => AppRecord, hooks: BridgeHooks) {
  let endPage = () => {};

  function onMessage({ source, data, ports: [port] }: MessageEvent): void {
    if (source !== frame.contentWindow || data?.ns !== 'vnxapp' || data.method !== 'ready' || !port) return;
    endPage();
    hooks.onDocumentChange();
    // What comes through a port is made in the window that has got it: a file of another one passes for none here.
    endPage = hostPage(structuredClone(port, { transfer: [port] }), app, hooks);
  }

  const around = frame.ownerDocument.defaultView!;
  around.addEventListener('message', onMessage);
  return {
    destroy(): void {
      around.removeEventListener('message', onMessage);
      endPage();
      hooks.onDocumentChange();
    },
  };
}

/** Answers one document; what is answered ends that. */
function hostPage(port: MessagePort, app: () => AppRecord, hooks: BridgeHooks): () => void {
  const end = new AbortController();
  const { id: appId } = app();
  const page: HostedPage = {
    id: crypto.randomUUID(),
    app,
    api: appBridgeApi(appId, end.signal),
    gone: end.signal,
    isDraft: Boolean(hooks.draft),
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

  return () => {
    end.abort();
    appearance.disconnect();
    port.close();
    desktopBridge.cancelAppLocalFiles?.(appId, page.id).catch(() => {});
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
