import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import type { ActRequest } from '../../../../server/shared/records/browser.ts';
import type { PermissionMode } from '../../../../server/shared/records/config.ts';
import { resolveAppPermission } from '../../../../server/shared/rules/appPermissions.ts';
import { placeOf } from '../../../../server/shared/rules/browser.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { webPages } from '../../../shared/platform/desktopBridge.ts';
import { pagePermissionLabel } from '../../../shared/platform/pagePermissions.ts';
import { inTime, PageFailure, resultOf, type WebView } from '../../../shared/platform/webView.ts';

const PICTURE_MS = 2000;
/** Less than the backend waits, so that the agent hears the reason. */
const ANSWER_MS = 9000;

/** The web page of an app as the shell knows it, with what it may do now. */
export function createAppPage(view: WebView, app: () => AppRecord, draftPartition: string) {
  const claim = () => {
    const { permissions, granted, generation } = app();
    // What crosses to the shell must be plain.
    return {
      draftPartition,
      generation,
      ...JSON.parse(JSON.stringify({ permissions: permissions ?? {}, granted })),
    };
  };
  const guest = () => view.getWebContentsId();

  return {
    register: async () => void (await webPages!.registerAppBrowser(app().id, guest(), claim())),
    run: async <Value>(script: string) => {
      const answer = webPages!.runAppBrowserScript<Value>(app().id, guest(), script, claim());
      const silence = () => new PageFailure('PAGE_BUSY', t('chat.browser.pageBusy'));
      return resultOf(await inTime(answer, ANSWER_MS, silence));
    },
    /** Where the view is, whatever its page says. */
    place: () => placeOf(view.getURL()),
    upload: async (action: ActRequest) =>
      resultOf(await webPages!.uploadAppBrowserFiles(app().id, guest(), action, claim())),
    /** As base64. A page that is just being replaced may give none. */
    async takePicture(): Promise<string> {
      const silence = () => new Error(t('chat.browser.loadTimeout'));
      const taken = await inTime(view.capturePage(), PICTURE_MS, silence);
      return taken.toDataURL().split(',')[1]!;
    },
    isForAgents: () => Boolean(draftPartition) || isForAgents(app()),
    modeOf: (permission: string): PermissionMode =>
      resolveAppPermission(claim(), permission, Boolean(draftPartition)),
    denial: (permission: string) => new PageFailure('PERMISSION_DENIED', denialText({ permission })),
  };
}

export type AppPage = ReturnType<typeof createAppPage>;

export const isWebview = ({ ui }: Pick<AppRecord, 'ui'>): boolean =>
  ui?.type === 'web' && ui.renderer === 'webview';

/** Whether agents may read and operate the page of an app. */
export const isForAgents = ({ permissions, granted }: Pick<AppRecord, 'permissions' | 'granted'>): boolean =>
  permissions?.browser === true && granted.browser;

export const denialText = (about: Parameters<typeof pagePermissionLabel>[0]): string =>
  t('apps.container.webPermDenied', { permission: pagePermissionLabel(about) });
