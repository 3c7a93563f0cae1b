import { setTimeout as sleep } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { safeError } from '../safeError.ts';
import { WeixinRefusal, WeixinSilence } from './api.ts';
import type { WeixinError } from './records.ts';

const PAUSE_MS = 250;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;
/** A login that has ended comes back only by a new code. */
const LOGGED_OUT_RETRY_MS = 60 * 60_000;

interface Receiver {
  /** Asks once, however that goes. */
  isOnce?: boolean;
  /** Waits for messages, and takes them. */
  receive: () => Promise<void>;
  onFault: (fault: Pick<WeixinError, 'message' | 'isLoggedOut'>) => void;
}

/** Receives again and again until the run ends, with pauses that grow while that fails. */
export async function keepReceiving(run: AbortSignal, { receive, onFault, isOnce }: Receiver): Promise<void> {
  const rest = (ms: number) => sleep(ms, undefined, { signal: run }).catch(() => {});
  for (let retry = FIRST_RETRY_MS; !run.aborted; ) {
    try {
      await receive();
      if (isOnce) return;
      retry = FIRST_RETRY_MS;
      await rest(PAUSE_MS);
    } catch (error) {
      if (run.aborted) return;
      const isLoggedOut = error instanceof WeixinRefusal && error.isLoggedOut;
      if (retry === FIRST_RETRY_MS) console.warn('[Weixin]', safeError(error));
      onFault({ message: explain(error), ...(isLoggedOut && { isLoggedOut }) });
      if (isOnce) return;
      await rest(isLoggedOut ? LOGGED_OUT_RETRY_MS : retry);
      retry = Math.min(retry * 2, LONGEST_RETRY_MS);
    }
  }
}

/** The user has to do something about some faults; others pass. */
function explain(error: unknown): string {
  if (error instanceof WeixinSilence) return t('connectors.weixinUnreachable');
  if (!(error instanceof WeixinRefusal)) return safeError(error);
  if (error.isLoggedOut) return t('connectors.weixinLoggedOut');
  return error.isBusy ? t('connectors.weixinUnreachable') : safeError(error);
}
