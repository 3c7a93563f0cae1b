import { Lines } from '../../shared/lines.ts';
import { refusal } from './refusals.ts';

interface Connection {
  isRunning: () => boolean;
  /** Begins to receive messages. What it starts ends with the signal. */
  begin: (run: AbortSignal) => Promise<void>;
  /** Waits for the end of what the signal has ended, and ends the rest. */
  end: (options: { disable: boolean }) => Promise<void>;
}

/** Starts and stops a connector, one after another; who asks for a start that is under way gets its outcome. */
export class RunSwitch {
  readonly #connection: Connection;
  readonly #steps = new Lines();
  #run = new AbortController();
  #starting: Promise<void> | null = null;

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  async start(): Promise<void> {
    if (this.#connection.isRunning()) return;
    if (!this.#starting) {
      this.#run.abort(refusal('stopped'));
      const run = new AbortController();
      this.#run = run;
      const begin = async () => {
        run.signal.throwIfAborted();
        await this.#connection.begin(run.signal);
      };
      const starting = this.#steps.run('', begin).finally(() => {
        if (this.#starting === starting) this.#starting = null;
      });
      this.#starting = starting;
    }
    await this.#starting;
  }

  /** `disable`: also after a restart. A start that is under way fails. */
  stop(options: { disable: boolean }): Promise<void> {
    this.#run.abort(refusal('stopped'));
    this.#starting = null;
    return this.#steps.run('', () => this.#connection.end(options));
  }
}
