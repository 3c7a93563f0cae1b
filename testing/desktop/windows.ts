/*
 * Models the application's windows: each owns one page and keeps its title, icon and visibility as
 * plain values that the application sets and reads back. A window registers itself and its page
 * when it is made, and destroy takes both out again. close is the polite way there: it asks the
 * listeners, then the page, and only then destroys. At the end the menu roles are bound to the
 * first visible window.
 */
import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { app, refusable } from './app.ts';
import { type PageOptions, pages, WebContents } from './pages.ts';
import { roles } from './system.ts';

interface WindowOptions extends PageOptions {
  title?: string;
  icon?: unknown;
  show?: boolean;
}

export class BrowserWindow extends EventEmitter {
  readonly webContents: WebContents;
  #title: string;
  #icon: unknown;
  #isVisible: boolean;
  #isMinimized = false;
  #isDestroyed = false;
  #hasShownPage = false;

  static getAllWindows = () => [...app.windows] as BrowserWindow[];
  static fromWebContents = (page: WebContents) =>
    BrowserWindow.getAllWindows().find(window => window.webContents === page) ?? null;

  constructor(options: WindowOptions = {}) {
    super();
    // Only an explicit false hides the window; a missing option shows it.
    this.#isVisible = options.show !== false;
    this.#title = options.title ?? app.name;
    this.#icon = options.icon;
    this.webContents = new WebContents(this, options);
    app.windows.add(this);
    pages.set(this.webContents.id, this.webContents);
  }

  noteLoaded(title: string): void {
    const event = refusable();
    this.emit('page-title-updated', event, title);
    // A listener may keep the window's title by preventing the default.
    if (!event.defaultPrevented) this.setTitle(title);
    // Later loads change the title again, but 'ready-to-show' comes once in the life of a window.
    if (!this.#hasShownPage) this.emit('ready-to-show');
    this.#hasShownPage = true;
  }

  /** The page learns whether it is seen. Test drivers keep the browser from telling it by itself. */
  #tellPage(): void {
    const state = this.#isVisible ? 'visible' : 'hidden';
    // The properties are configurable so that the next show or hide can define them again on the
    // same document.
    void this.webContents.evaluate(`
      Object.defineProperty(document, 'hidden', { value: ${!this.#isVisible}, configurable: true });
      Object.defineProperty(document, 'visibilityState', { value: '${state}', configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));`);
  }

  show(): void {
    this.#isVisible = true;
    this.#tellPage();
    this.emit('show');
    this.focus();
  }
  hide(): void {
    this.#isVisible = false;
    this.#tellPage();
    this.emit('hide');
  }
  minimize(): void {
    this.#isMinimized = true;
  }
  restore(): void {
    this.#isMinimized = false;
  }
  /** The page may still save something before it goes. */
  close(): void {
    const event = refusable();
    this.emit('close', event);
    // A refusal here or by the page in #leave is reported to the app as staying.
    if (event.defaultPrevented) app.stay();
    else void this.#leave();
  }
  async #leave(): Promise<void> {
    if (await this.webContents.mayUnload()) await this.webContents.leave().then(() => this.destroy());
    else app.stay();
  }
  destroy(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    // Taken out before 'closed' goes out, so listeners no longer find the window and the count
    // below is right.
    app.windows.delete(this);
    pages.delete(this.webContents.id);
    void this.webContents.call('Page.close');
    this.emit('closed');
    if (app.windows.size === 0) app.noteAllClosed();
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile = (path: string, { query = {} }: { query?: Record<string, string> } = {}) =>
    this.loadURL(`${pathToFileURL(path)}?${new URLSearchParams(query)}`);
  focus = () => void this.emit('focus');
  isVisible = () => this.#isVisible;
  isMinimized = () => this.#isMinimized;
  isDestroyed = () => this.#isDestroyed;
  getTitle = () => this.#title;
  setTitle(title: string): void {
    this.#title = title;
  }
  getIcon = () => this.#icon;
  setIcon(icon: unknown): void {
    this.#icon = icon;
  }
}

/**
 * A minimized window still counts, as minimizing leaves visibility alone. With no visible window
 * the roles other than quit do nothing.
 */
const shownWindow = () => BrowserWindow.getAllWindows().find(window => window.isVisible());
Object.assign(roles, {
  close: () => shownWindow()?.close(),
  minimize: () => shownWindow()?.minimize(),
  reload: () => shownWindow()?.webContents.reload(),
  quit: () => app.quit(),
});
