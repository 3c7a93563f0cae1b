import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/index.ts';
import type { ParentPort } from '../../../lifecycle/parentPort.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { parseProxyPac } from './proxyRules.ts';

const ANSWER_TIMEOUT_MS = 10_000;

/** Tells which proxy of the system leads to a mail server: bare connections don't use it by themselves. */
export interface ProxyResolver {
  /** The proxy's URL, or nothing when the way is direct. */
  resolve: (host: string, port: number) => Promise<string | undefined>;
  close: () => void;
}

/** Only the desktop shell knows the system's proxies; on its own, the backend connects directly. */
export function createProxyResolver(parentPort: ParentPort | null): ProxyResolver {
  if (!parentPort) return { resolve: async () => undefined, close: () => {} };
  const shell = new ShellProxyBroker(parentPort);
  return {
    resolve: async (host, port) => parseProxyPac(await shell.resolve(`https://${host}:${port}`)),
    close: () => shell.close(),
  };
}

/** Asks the desktop shell for the rules that the system has for an address. */
export class ShellProxyBroker {
  readonly #port: ParentPort;
  readonly #timeoutMs: number;
  readonly #pending = new Map<string, PromiseWithResolvers<string | null>>();
  readonly #stopListening: () => void;

  constructor(port: ParentPort, { timeoutMs = ANSWER_TIMEOUT_MS } = {}) {
    this.#port = port;
    this.#timeoutMs = timeoutMs;
    this.#stopListening = port.onMessage(({ type, requestId, value, error }) => {
      const request = type === 'mail-proxy-result' && this.#pending.get(String(requestId));
      if (!request) return;
      if (error) request.reject(new Refusal(400, String(error)));
      else request.resolve(typeof value === 'string' ? value : null);
    });
  }

  async resolve(target: string): Promise<string | null> {
    const requestId = randomUUID();
    const request = Promise.withResolvers<string | null>();
    this.#pending.set(requestId, request);
    const timer = setTimeout(() => request.reject(proxyError('timeout')), this.#timeoutMs).unref();
    try {
      this.#ask(requestId, target);
      return await request.promise;
    } finally {
      clearTimeout(timer);
      this.#pending.delete(requestId);
    }
  }

  close(): void {
    this.#stopListening();
    for (const request of this.#pending.values()) request.reject(proxyError('closed'));
  }

  #ask(requestId: string, value: string): void {
    try {
      this.#port.postMessage({ type: 'mail-proxy', requestId, operation: 'resolve', value });
    } catch {
      throw proxyError('unavailable');
    }
  }
}

function proxyError(reason: 'timeout' | 'closed' | 'unavailable'): Refusal {
  return new Refusal(400, t(`mail.proxy.${reason}`));
}
