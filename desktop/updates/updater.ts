import type { BrowserWindow, Dialog } from 'electron';
import type { AppUpdater } from 'electron-updater';
import type { CompanyCredentials } from '../../server/services/company/companyServer.ts';
import { messageOf } from '../../server/shared/messageOf.ts';
import type { Locale } from '../../server/shared/records/config.ts';
import { headersFor, isSafe } from './credentials.ts';
import { UPDATE_LABELS } from './texts.ts';

interface Surroundings {
  /** Downloads packages, verifies them, and installs them when the application quits. */
  facility: AppUpdater;
  /** Where the system has an updater of its own, which takes the package over and tells when it has it. */
  systemUpdater: { on: (event: 'update-downloaded', listener: () => void) => unknown } | null;
  version: string;
  dialog: Pick<Dialog, 'showMessageBox'>;
  getCompanyServerAuth: () => CompanyCredentials | null;
  getLocale: () => Locale;
  getWindow: () => BrowserWindow | null;
}

/** Updates the application from its company's server, and tells the user about it. */
export function initUpdater(surroundings: Surroundings) {
  const { facility, systemUpdater, version: current, dialog } = surroundings;
  let companyOrigin: string | null = null;
  let promptedVersion = '';
  let downloadedVersion = '';
  let isDownloading = false;
  let checking: Promise<void> | null = null;
  let isManual = false;

  const texts = () => UPDATE_LABELS[surroundings.getLocale()];
  const tell = (type: 'info' | 'warning' | 'error', title: string, detail: string) =>
    void dialog.showMessageBox({ type, title, message: title, detail, buttons: ['OK'] });
  const log = (text: string) => console.log(`[Updater] ${text}`);

  const isGuarded = guardCredentials();
  facility.logger = { info: log, warn: log, error: log };
  facility.autoDownload = false;
  facility.autoInstallOnAppQuit = true;
  facility.on('update-available', ({ version }) => {
    if (isDownloading || (version === promptedVersion && !isManual)) return;
    promptedVersion = version;
    void offer(version);
  });
  facility.on('update-not-available', () => {
    if (isManual) tell('info', texts().upToDateTitle, texts().upToDate(current));
  });
  facility.on('update-downloaded', ({ version }) => {
    isDownloading = false;
    downloadedVersion = version;
    if (!systemUpdater) tellReady();
  });
  // Whoever quits before that would lose the update.
  systemUpdater?.on('update-downloaded', tellReady);

  /** Every request of the facility passes here, redirected ones too. */
  function guardCredentials(): boolean {
    try {
      facility.netSession.webRequest.onBeforeSendHeaders(({ url, requestHeaders }, send) =>
        send(
          isSafe(url) ? { requestHeaders: headersFor(url, requestHeaders, companyOrigin) } : { cancel: true },
        ),
      );
      return true;
    } catch (error) {
      console.warn('[Updater] Without a guard for the credentials there are no updates:', error);
      return false;
    }
  }

  /** Checks that overlap are one, and it ends with a box if the user has asked for any of them. */
  function checkForUpdates({ manual = false } = {}): Promise<void> {
    isManual ||= manual;
    checking ??= check().finally(() => {
      checking = null;
      isManual = false;
    });
    return checking;
  }

  async function check(): Promise<void> {
    try {
      if (!isGuarded) throw new Error(texts().credentialGuard);
      const company = surroundings.getCompanyServerAuth();
      if (company) {
        if (!isSafe(company.serverUrl)) throw new Error(texts().unsafe(company.serverUrl));
        follow(company);
        if (!(await facility.checkForUpdates())) throw new Error(texts().refused);
      } else if (isManual) {
        tell('warning', texts().checkFailedTitle, texts().noCompanyServer);
      }
    } catch (error) {
      // What the server has answered follows below the first line, and is in the log.
      const [reason = ''] = messageOf(error).split('\n');
      log(`The check failed: ${reason}`);
      if (isManual) tell('error', texts().checkFailedTitle, texts().checkFailed(reason));
    }
  }

  /** The company may have changed since the last check. */
  function follow(company: CompanyCredentials): void {
    companyOrigin = new URL(company.serverUrl).origin;
    facility.setFeedURL({ provider: 'generic', url: `${company.serverUrl}/api/updates` });
    facility.requestHeaders = company.headers;
  }

  async function offer(version: string): Promise<void> {
    const { availableTitle, available, download, later } = texts();
    const box = {
      type: 'info' as const,
      title: availableTitle,
      message: availableTitle,
      detail: available(version, current),
      buttons: [download, later],
      defaultId: 0,
      cancelId: 1,
    };
    const window = surroundings.getWindow();
    const { response } = await (window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box));
    log(`Version ${version} was offered; the answer is "${box.buttons[response]}"`);
    if (response !== 0) return;
    isDownloading = true;
    // A failure is in the log; the next start offers the version again.
    await facility.downloadUpdate().catch(() => {});
    isDownloading = false;
  }

  /** Belongs to no window: one in the background might never show it. */
  function tellReady(): void {
    tell('info', texts().downloadedTitle, texts().downloaded(downloadedVersion));
  }

  /** A plain start would meet the installer at its work. */
  function installAndStart(): boolean {
    if (downloadedVersion) facility.quitAndInstall(true, true);
    return downloadedVersion !== '';
  }

  return { checkForUpdates, installAndStart };
}
