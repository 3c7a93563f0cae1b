/*
 * Runs one browser process for each storage partition and turns its downloads into items that the
 * application can steer. Partition.of makes the partition on first use and keeps it on the
 * session, so later views share its browser. A download is offered through 'will-download' on the
 * session; its item ends as completed or cancelled. close waits for the process to exit before it
 * removes the folders that are not meant to last.
 */
import { EventEmitter, once } from 'node:events';
import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app, refusable } from '../app.ts';
import { type Chromium, startChromium } from '../chromium.ts';
import type { Session } from '../network.ts';
import type { View } from './view.ts';

interface Download {
  guid: string;
  url: string;
  suggestedFilename: string;
  frameId: string;
}

/**
 * A session named 'persist:mail' keeps its data in Partitions/mail.
 */
const folderOf = ({ name }: Session) =>
  join(app.getPath('userData'), 'Partitions', name.slice('persist:'.length));

/** Among the data of the application, as it may be killed before it has removed it. */
const newFolder = (name: string) => mkdtempSync(join(app.getPath('userData'), `${name}-`));

/** The browser of a storage partition, started by its first view: what it stores is its own. */
export class Partition {
  readonly views = new Set<View>();
  readonly browser: Promise<Chromium>;
  readonly #session: Session;
  readonly #isLasting: boolean;
  readonly #folder: string;
  readonly #downloads = newFolder('downloads');

  static of(session: Session): Partition {
    session.partition ??= new Partition(session);
    return session.partition;
  }

  /** Forgets what a session has stored, whether its views are open or not. */
  static async clear(session: Session): Promise<void> {
    // The browser must have exited first, or it could still write into the folder while it is
    // being removed.
    await session.partition?.close();
    rmSync(folderOf(session), { recursive: true, force: true });
  }

  constructor(session: Session) {
    this.#session = session;
    this.#isLasting = session.name.startsWith('persist:');
    this.#folder = this.#isLasting ? folderOf(session) : newFolder('partition');
    this.browser = this.#start();
    app.partitions.add(this);
  }

  async #start(): Promise<Chromium> {
    const browser = await startChromium(this.#folder, ['--block-new-web-contents']);
    // With 'allowAndName' the browser saves each file under its guid, which is how #download knows
    // where to find it.
    await browser.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: this.#downloads,
      eventsEnabled: true,
    });
    browser.on('Browser.downloadWillBegin', download => this.#download(browser, download));
    return browser;
  }

  #download(browser: Chromium, { guid, url, suggestedFilename, frameId }: Download): void {
    const item = new DownloadItem(url, suggestedFilename, join(this.#downloads, guid), () =>
      browser.send('Browser.cancelDownload', { guid }).catch(() => {}),
    );
    browser.on('Browser.downloadProgress', progress => {
      // Progress is reported for the whole browser, so each item picks out its own by guid.
      if (progress.guid === guid && progress.state === 'completed') item.noteLoaded();
    });
    const event = refusable();
    // A download may start in an inner frame, so all frames of a view are compared, not just its
    // main one.
    const view = [...this.views].find(view => view.frames.has(frameId));
    // Listeners run before emit returns: a save path or a pause set there is in place before the
    // item can finish, and a refusal cancels it right after.
    this.#session.emit('will-download', event, item, view);
    if (event.defaultPrevented) item.cancel();
  }

  async close(): Promise<void> {
    app.partitions.delete(this);
    // Let go before the first await, so a view opened during the shutdown gets a new partition
    // instead of the dying browser.
    this.#session.partition = null;
    const browser = await this.browser;
    // Listening starts before the command is sent, so the exit cannot be missed. The command
    // itself may get no answer, hence its failure is ignored.
    const ended = once(browser.child, 'exit');
    void browser.send('Browser.close').catch(() => {});
    await ended;
    rmSync(this.#downloads, { recursive: true, force: true });
    if (!this.#isLasting) rmSync(this.#folder, { recursive: true, force: true });
  }
}

class DownloadItem extends EventEmitter {
  readonly getURL: () => string;
  readonly getFilename: () => string;
  readonly #file: string;
  readonly #stop: () => void;
  #state: 'progressing' | 'completed' | 'cancelled' = 'progressing';
  #isPaused = false;
  #isLoaded = false;
  #path = '';

  constructor(url: string, name: string, file: string, stop: () => void) {
    super();
    this.getURL = () => url;
    this.getFilename = () => name;
    this.#file = file;
    this.#stop = stop;
  }

  getState = () => this.#state;
  isPaused = () => this.#isPaused;
  canResume = () => true;
  setSavePath(path: string): void {
    this.#path = path;
  }
  noteLoaded(): void {
    this.#isLoaded = true;
    this.#finish();
  }
  pause(): void {
    this.#isPaused = true;
  }
  resume(): void {
    this.#isPaused = false;
    this.#finish();
  }
  cancel(): void {
    this.#stop();
    rmSync(this.#file, { force: true });
    this.#end('cancelled');
  }
  #finish(): void {
    // Called both when the file is loaded and on resume. A file that finishes loading during a
    // pause completes on resume; a cancelled item never completes.
    if (!this.#isLoaded || this.#isPaused || this.#state !== 'progressing') return;
    // Without a save path the file stays under its guid and goes with the downloads folder.
    if (this.#path) renameSync(this.#file, this.#path);
    this.#end('completed');
  }
  #end(state: 'completed' | 'cancelled'): void {
    this.#state = state;
    this.emit('done', {}, state);
  }
}
