/*
 * Opens a page in the browser of its partition and stands between it, the application and the
 * element in the window's page. The constructor returns at once while #open sets the page up; the
 * methods that drive the page go through input, which waits for that. Protocol events arrive in
 * #followPage, which keeps the address, title and loading flag and passes them on with #tell.
 * Requests go to passRequest, questions about permissions to #ask and script dialogs to
 * #answerBox. close ends the view for good and announces 'destroyed'.
 */
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { refusable } from '../app.ts';
import type { Chromium, Session as Protocol } from '../chromium.ts';
import type { Session } from '../network.ts';
import { Debugger } from './debugger.ts';
import { Partition } from './partition.ts';
import { passRequest } from './requests.ts';

const PERMISSIONS = readFileSync(join(import.meta.dirname, 'permissions.js'), 'utf8');

/** Under which names the browser itself keeps what the application allows. */
const KNOWN_PERMISSIONS: Record<string, string[]> = {
  media: ['microphone', 'camera'],
  geolocation: ['geolocation'],
  notifications: ['notifications'],
  'clipboard-read': ['clipboard-read'],
};

interface Host extends EventEmitter {
  send: (channel: string, ...args: unknown[]) => void;
}

export interface ViewOptions {
  id: number;
  /** The page that shows it, under this key. */
  host: Host;
  key: number;
  session: Session;
  size: [number, number];
}

/** An embedded view: a page in the browser of its partition, whose picture the window's page shows. */
export class View extends EventEmitter {
  readonly id: number;
  readonly hostWebContents: Host;
  readonly session: Session;
  /**
   * The ids of the main frame and of the inner frames attached since; the partition finds the view
   * of a download by them.
   */
  readonly frames = new Set<string>();
  /**
   * Made before ready is set, which works because the debugger only keeps the reference and reads
   * ready when it attaches.
   */
  readonly debugger = new Debugger(this);
  readonly ready: Promise<{ browser: Chromium; page: Protocol }>;
  /**
   * Empty until the page is open. It is also the id of the main frame, which is how events of
   * inner frames are told apart.
   */
  targetId = '';
  /** A box of the page that waits for an answer; tests close it. */
  box: { message: string; close: () => void } | null = null;
  readonly #key: number;
  readonly #partition: Partition;
  #openHandler: (details: object) => unknown = () => {};
  #url = '';
  #title = '';
  #isLoading = true;
  #isDestroyed = false;
  /**
   * A count and not a flag, as a second loadURL may start before the first has ended.
   */
  #ownLoads = 0;

  constructor({ id, host, key, session, size }: ViewOptions) {
    super();
    this.id = id;
    this.hostWebContents = host;
    this.#key = key;
    this.session = session;
    this.#partition = Partition.of(session);
    this.#partition.views.add(this);
    this.ready = this.#open(size);
    // A start that fails because the view was closed meanwhile is no error worth printing.
    this.ready.catch(error => this.#isDestroyed || console.error('[Stand-in]', error));
  }

  getType = () => 'webview';
  getURL = () => this.#url;
  getTitle = () => this.#title;
  isDestroyed = () => this.#isDestroyed;
  get isLoadingOwn(): boolean {
    return this.#ownLoads > 0;
  }
  setWindowOpenHandler(handler: (details: object) => unknown): void {
    this.#openHandler = handler;
  }

  /** Tells the application, and the element in the window's page. */
  #tell(name: string, detail: Record<string, unknown> = {}): void {
    // The state travels with each event, so the element can answer getURL or isLoading at once,
    // without asking back. Listeners on the view get only the url of the detail.
    const state = { guest: this.id, url: this.#url, title: this.#title, isLoading: this.#isLoading };
    this.hostWebContents.send('#view:event', this.#key, name, detail, state);
    this.emit(name, {}, detail.url);
  }

  async #open([width, height]: [number, number]) {
    const browser = await this.#partition.browser;
    const page = await browser.openPage({ width, height });
    this.targetId = page.targetId;
    this.frames.add(page.targetId);
    // The listeners are in place before anything is enabled below: an early event would be lost,
    // and a request paused with nobody listening would hang.
    this.#followPage(page);
    page.on('Fetch.requestPaused', paused => void passRequest(this, page, paused));
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === '__askShell') void this.#ask(browser, page, JSON.parse(payload), executionContextId);
    });
    const size = { width, height, deviceScaleFactor: 1, mobile: false };
    // All of this is done before ready resolves, so the first loadURL already meets the filters,
    // the binding and the permissions script.
    await Promise.all([
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: '__askShell' }),
      page.send('Fetch.enable', {
        patterns: [{ urlPattern: '*' }, { urlPattern: '*', requestStage: 'Response' }],
      }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: PERMISSIONS }),
      page.send('Emulation.setDeviceMetricsOverride', size),
      page.send('Page.startScreencast', { format: 'jpeg', quality: 70 }),
    ]);
    return { browser, page };
  }

  #followPage(page: Protocol): void {
    const isMain = (frameId: string) => frameId === this.targetId;
    page.on('Page.frameAttached', ({ frameId }) => this.frames.add(frameId));
    page.on('Page.frameStartedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.#isLoading = true;
      this.#tell('did-start-loading');
    });
    page.on('Page.frameStoppedLoading', async ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.#isLoading = false;
      const title = { expression: 'document.title', returnByValue: true };
      // The title is fetched before the event is told, so 'did-stop-loading' carries the new one.
      // A page that is gone by then leaves it empty.
      const answer = await page.send('Runtime.evaluate', title).catch(() => null);
      this.#title = answer?.result.value ?? '';
      this.#tell('did-stop-loading');
    });
    page.on('Page.domContentEventFired', () => this.#tell('dom-ready'));
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      // After a failed load frame.url is the address of the browser's error page, and
      // unreachableUrl the one that was wanted.
      this.#url = frame.unreachableUrl ?? frame.url;
      // The engine's own page about a failure is none that anybody went to.
      if (!frame.unreachableUrl) this.#tell('did-navigate', { url: frame.url });
    });
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (isMain(frameId)) this.#url = url;
      this.#tell('did-navigate-in-page', { url, isMainFrame: isMain(frameId) });
    });
    page.on('Page.windowOpen', ({ url, windowName }) => this.#openHandler({ url, frameName: windowName }));
    page.on('Page.javascriptDialogOpening', box => this.#answerBox(page, box));
    page.on('Inspector.targetCrashed', () => this.#tell('render-process-gone'));
    page.on('Page.screencastFrame', ({ data, sessionId }) => {
      // The browser holds back further frames until earlier ones are acknowledged, so without this
      // the picture would freeze.
      void page.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      this.hostWebContents.send('#view:picture', this.#key, data);
    });
  }

  async #answerBox(page: Protocol, { type, message }: { type: string; message: string }): Promise<void> {
    const leaving = refusable();
    if (type === 'beforeunload') {
      this.emit('will-prevent-unload', leaving);
    } else {
      const closed = Promise.withResolvers<void>();
      // The page's script stands still until a test calls close on the box.
      this.box = { message, close: closed.resolve };
      await closed.promise;
      this.box = null;
    }
    // An alert is accepted once closed. For 'beforeunload' accepting means leaving, so the page
    // stays unless a listener prevented the default.
    const accept = type !== 'beforeunload' || leaving.defaultPrevented;
    await page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
  }

  async #ask(browser: Chromium, page: Protocol, wish: any, contextId: number): Promise<void> {
    const { id, permission, isCheck, origin, mediaTypes } = wish;
    const details = { requestingUrl: this.#url, isMainFrame: true, mediaTypes, securityOrigin: `${origin}/` };
    // A check reads what is already held; a real request asks the application and may take its
    // time.
    const isAllowed: boolean = isCheck
      ? this.session.holdsPermission(this, permission, origin)
      : await this.session.askPermission(this, permission, details);
    // The browser is set before the page gets its answer, because the page then calls the real
    // function at once. 'media' sets microphone and camera together; a permission that is not in
    // the table sets nothing.
    for (const name of isCheck ? [] : (KNOWN_PERMISSIONS[permission] ?? [])) {
      const setting = isAllowed ? 'granted' : 'denied';
      await browser.send('Browser.setPermission', { permission: { name }, setting, origin });
    }
    const expression = `__shellAnswer(${id}, ${isAllowed})`;
    // The answer goes to the context that asked, as each frame has its own list of waiting
    // questions.
    await page.send('Runtime.evaluate', { contextId, expression }).catch(() => {});
  }

  async input(method: string, params: object): Promise<any> {
    return (await this.ready).page.send(method, params);
  }
  async loadURL(url: string): Promise<void> {
    this.#ownLoads++;
    try {
      const { errorText } = await this.input('Page.navigate', { url });
      if (!errorText) return;
      // 'net::ERR_ABORTED' is told as -3 and any other failure as -2, so a name that is not found
      // throws "ERR_NAME_NOT_RESOLVED (-2) loading '…'".
      const errorCode = errorText === 'net::ERR_ABORTED' ? -3 : -2;
      const errorDescription = errorText.replace('net::', '');
      this.#tell('did-fail-load', { errorCode, errorDescription, validatedURL: url, isMainFrame: true });
      throw new Error(`${errorDescription} (${errorCode}) loading '${url}'`);
    } finally {
      // Also after a failure, or later navigations by the page would still count as the
      // application's own and skip 'will-navigate'.
      this.#ownLoads--;
    }
  }
  async executeJavaScript(expression: string): Promise<unknown> {
    const options = { awaitPromise: true, returnByValue: true, userGesture: true };
    const { result, exceptionDetails } = await this.input('Runtime.evaluate', { expression, ...options });
    if (!exceptionDetails) return result.value;
    // The description holds the stack as well; its first line, such as 'TypeError: x is not a
    // function', is enough.
    throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text);
  }
  capturePage = async () => (await this.input('Page.captureScreenshot', {})).data;
  resize = (width: number, height: number) =>
    this.input('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  reload = () => void this.input('Page.reload', {});
  stop = () => void this.input('Page.stopLoading', {});
  forcefullyCrashRenderer = () => void this.input('Page.crash', {}).catch(() => {});

  close(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#partition.views.delete(this);
    // The browser may still be starting, so the target is closed whenever it is ready, while
    // 'destroyed' goes out right away.
    void this.ready
      .then(({ browser }) => browser.send('Target.closeTarget', { targetId: this.targetId }))
      .catch(() => {});
    this.#tell('destroyed');
  }
}
