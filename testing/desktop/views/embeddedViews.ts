import { refusable } from '../app.ts';
import { session } from '../network.ts';
import { View, type ViewOptions } from './view.ts';

/** Every embedded view by its id. */
export const views = new Map<number, View>();

/** What the element in a page may have its guest do. */
type Wish = 'loadURL' | 'executeJavaScript' | 'capturePage' | 'reload' | 'stop' | 'input' | 'resize';

/** The views in the page of one window, by the keys that the page gives them. */
export class EmbeddedViews {
  readonly #host: ViewOptions['host'];
  readonly #nextId: () => number;
  readonly #byKey = new Map<number, View>();

  constructor(host: ViewOptions['host'], nextId: () => number) {
    this.#host = host;
    this.#nextId = nextId;
  }

  /** Does what an element of the page asks for. */
  answer(wish: string, key: number, ...args: any[]): unknown {
    if (wish === 'attach') return this.#attach(key, args[0], args.slice(1) as [number, number]);
    const view = this.#byKey.get(key);
    if (wish === 'detach') return view?.close();
    return (view?.[wish as Wish] as (...args: unknown[]) => unknown)?.(...args);
  }

  #attach(key: number, parameters: { partition: string; src: string }, size: [number, number]): void {
    const event = refusable();
    this.#host.emit('will-attach-webview', event, {}, parameters);
    if (event.defaultPrevented) return;
    const partition = session.fromPartition(parameters.partition);
    const view = new View({ id: this.#nextId(), host: this.#host, key, session: partition, size });
    this.#byKey.set(key, view);
    views.set(view.id, view);
    view.once('destroyed', () => {
      views.delete(view.id);
      this.#byKey.delete(key);
    });
    this.#host.emit('did-attach-webview', {}, view);
    void view.loadURL(parameters.src || 'about:blank').catch(() => {});
  }

  /** They go with the page that showed them. */
  closeAll(): void {
    for (const view of [...this.#byKey.values()]) view.close();
  }
}
