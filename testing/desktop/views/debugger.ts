/*
 * Gives an embedded view one optional extra protocol session to its page, next to the one the view
 * drives itself with. attach opens it once the guest is ready, sendCommand awaits it, and detach
 * ends it.
 */
import { EventEmitter } from 'node:events';
import type { Chromium, Session } from '../chromium.ts';

interface Guest {
  targetId: string;
  ready: Promise<{ browser: Chromium }>;
}

/** The debugging session that an application may open with a view. */
export class Debugger extends EventEmitter {
  readonly #guest: Guest;
  #session: Promise<Session & { end: () => Promise<unknown> }> | null = null;

  constructor(guest: Guest) {
    super();
    this.#guest = guest;
  }

  isAttached = () => this.#session !== null;
  attach(): void {
    if (this.#session) throw new Error('Debugger is already attached to the target');
    // The promise is stored at once, so isAttached holds and a second attach throws even while the
    // browser is still starting.
    this.#session = this.#guest.ready.then(({ browser }) => browser.attach(this.#guest.targetId));
  }
  detach(): void {
    void this.#session?.then(session => session.end()).catch(() => {});
    this.#session = null;
  }
  async sendCommand(method: string, params?: object): Promise<unknown> {
    if (!this.#session) throw new Error('No target available');
    return (await this.#session).send(method, params);
  }
}
