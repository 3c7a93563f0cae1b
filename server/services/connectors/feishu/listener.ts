import { setTimeout as sleep } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { OfficialTool } from '../cli/officialTool.ts';
import { refusal } from '../refusals.ts';
import { safeError } from '../safeError.ts';
import { safeConsoleUrl } from './links.ts';
import type { FeishuState } from './state.ts';
import { openStream } from './stream.ts';

const READY_MS = 15_000;
const PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 60_000;

interface ListenOptions {
  tool: OfficialTool;
  run: AbortSignal;
  /** Asks the platform who is signed in; fails when the platform can't be asked. */
  checkIdentities: () => Promise<Pick<FeishuState, 'botStatus' | 'userStatus'>>;
  onEvent: (line: string) => void;
  /** Whether messages come now. */
  onListening: (isListening: boolean) => void;
  /** Shows the user what is wrong, and where on the platform it can be mended. */
  onFault: (fault: { lastError: string; consoleUrl?: string | null }) => void;
}

/**
 * Has the platform's messages told until the run ends, through lost connections and ends of the tool; only what the
 * user has to mend ends it before. `started` settles with the first attempt.
 */
export function listen(options: ListenOptions): { started: Promise<void>; ended: Promise<void> } {
  const started = Promise.withResolvers<void>();
  const fail = (error: unknown) => {
    started.reject(error);
    if (!options.run.aborted) options.onFault({ lastError: safeError(error) });
  };
  const ended = keepListening(options, started.resolve, fail).catch(fail);
  return { started: started.promise, ended };
}

async function keepListening(
  options: ListenOptions,
  succeed: () => void,
  fail: (error: unknown) => void,
): Promise<never> {
  const { run, checkIdentities } = options;
  for (let pause = PAUSE_MS; ; ) {
    run.throwIfAborted();
    const identities = await checkIdentities().catch(fail);
    run.throwIfAborted();
    if (identities) {
      if (identities.botStatus !== 'authorized') throw refusal('feishuBotMissing');
      if (identities.userStatus !== 'authorized') throw refusal('feishuUserMissing');
      await listenOnce(options, succeed, fail);
      pause = PAUSE_MS;
    }
    await sleep(pause, undefined, { signal: run }).catch(() => {});
    if (!identities) pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
  }
}

/** Takes messages until the tool ends. One that is late may still begin to tell of them. */
async function listenOnce(
  { tool, run, onEvent, onListening, onFault }: ListenOptions,
  succeed: () => void,
  fail: (error: unknown) => void,
): Promise<void> {
  let wasReady = false;
  let reported: string | null = null;
  const slow = setTimeout(() => fail(refusal('feishuNotReady')), READY_MS);
  const stream = openStream(tool, {
    onEvent,
    onReady() {
      clearTimeout(slow);
      wasReady = true;
      onListening(true);
      succeed();
    },
    onError(report) {
      const error = isRecord(report.error) ? report.error : {};
      const said = error.message || report.message;
      reported = said ? safeError(said) : t('connectors.feishuStreamError');
      const consoleUrl = safeConsoleUrl(error.console_url || error.consoleUrl || report.console_url);
      onFault({ lastError: reported, consoleUrl });
    },
  });
  const stop = () => void stream.stop();
  run.addEventListener('abort', stop, { once: true });
  if (run.aborted) stop();
  const end = await stream.closed;
  run.removeEventListener('abort', stop);
  clearTimeout(slow);
  onListening(false);
  run.throwIfAborted();
  const code = end.code ?? end.signal;
  fail(
    reported ? new Error(reported) : refusal(wasReady ? 'feishuStreamEnded' : 'feishuStreamFailed', { code }),
  );
}
