import { errorText, type Frame } from './frames.ts';

interface Call {
  timer: NodeJS.Timeout;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/** The requests that the gateway has not answered yet, by id. */
export class PendingCalls {
  #calls = new Map<string, Call>();

  /** Settles with the answer, or fails when it doesn't come in time. */
  wait(id: string, method: string, timeoutMs: number): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const timer = setTimeout(() => this.#take(id)?.reject(new Error(`RPC timeout: ${method}`)), timeoutMs);
    this.#calls.set(id, { timer: timer.unref(), resolve, reject });
    return promise;
  }

  settle({ id = '', ok, payload, result, error }: Frame): void {
    const call = this.#take(id);
    if (ok === true && !error) call?.resolve(payload ?? result);
    else call?.reject(new Error(errorText(error ?? payload?.error ?? 'Request failed')));
  }

  /** The answers can't come any more. */
  failAll(reason: Error): void {
    for (const id of [...this.#calls.keys()]) this.#take(id)?.reject(reason);
  }

  #take(id: string): Call | undefined {
    const call = this.#calls.get(id);
    clearTimeout(call?.timer);
    this.#calls.delete(id);
    return call;
  }
}
