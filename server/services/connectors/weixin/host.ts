/*
 * Runs the WeChat connection for the workbench: it starts and stops receiving, leads a login
 * through, and lets the user change settings and the queue. Work that writes to the connector's
 * folder mostly passes `#takeFolder` first, because a daemon may be writing there. `#run` is the
 * shared sign that messages are received; `getStatus` and `pending` read it, `#begin` sets it and
 * `stop` clears it. Changes end in `#tell`, or in the connector's own callbacks, which lead to
 * `#tell` and `#startAgain`.
 */
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { atMost } from '../../../shared/atMost.ts';
import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { createAgentBridge } from '../agentBridge.ts';
import { aliasAgents, followAgents } from '../agents.ts';
import { refusal } from '../refusals.ts';
import { RunSwitch } from '../runSwitch.ts';
import { safeError } from '../safeError.ts';
import type { ConnectorHost, OperatorOptions } from '../types.ts';
import { WeixinRefusal, WeixinSilence } from './api.ts';
import { configured } from './configure.ts';
import { WeixinConnector } from './connector.ts';
import { operateQueue } from './operate.ts';
import { endOtherWriter } from './otherWriter.ts';
import { connectionFault } from './records.ts';
import { dismissDeadLetters, viewQueue } from './repairs.ts';
import { describe } from './status.ts';

const SETTLE_MS = 2500;

/** WeChat in the workbench: a bot to which its owner, and whom they allow, write. */
export class WeixinHost implements ConnectorHost {
  readonly id = 'weixin';
  readonly #folder: string;
  readonly #bridge = createAgentBridge('weixin');
  readonly #connector: WeixinConnector;
  readonly #switch = new RunSwitch({
    isRunning: () => this.#run !== null,
    begin: run => this.#begin(run),
    end: options => this.#end(options),
  });
  /** While messages are received. */
  #run: AbortSignal | null = null;
  /**
   * The work of the latest run, kept so that `#end` can wait for it. It starts out resolved, so an
   * end without any run has nothing to wait for.
   */
  #working: Promise<void> = Promise.resolve();
  #taking: Promise<void> | null = null;

  constructor(folder: string) {
    this.#folder = folder;
    this.#connector = new WeixinConnector(folder, {
      bridge: this.#bridge,
      onChange: () => this.#tell(),
      onLogin: () => this.#startAgain(),
    });
  }

  qrPath = () => this.#connector.login.qrFile;
  queue = () => viewQueue(this.#connector.state.current);

  /**
   * `#begin` stores `enabled` as true and only an end with `disable` takes it back, so a connector
   * that was stopped without `disable` starts again here.
   */
  async prepare(): Promise<void> {
    if (this.#connector.settings.current.enabled) await this.start();
  }

  async start(): Promise<ConnectorStatus> {
    await this.#switch.start();
    return this.getStatus();
  }

  stop(options: { disable: boolean }): Promise<void> {
    // Cleared before the switch ends the run, so that the status says stopped and `pending` kicks
    // nothing while the work still settles.
    this.#run = null;
    return this.#switch.stop(options);
  }

  /**
   * What can refuse comes before `enabled` is saved: a start without credentials or agents leaves
   * that setting as it was.
   */
  async #begin(run: AbortSignal): Promise<void> {
    const { settings, login } = this.#connector;
    await this.#takeFolder();
    this.#updateAgents();
    const credentials = login.credentials();
    if (!credentials) throw refusal('weixinNotConnected');
    if (Object.keys(settings.current.agents).length === 0) throw refusal('weixinNoAgents');
    // Taking the folder can last seconds while a daemon ends. A run that was aborted meanwhile
    // must not be saved as enabled or begin to work.
    run.throwIfAborted();
    settings.current.enabled = true;
    settings.save();
    const unfollow = followAgents(() => {
      this.#updateAgents();
      this.#tell();
    });
    run.addEventListener('abort', unfollow, { once: true });
    this.#run = run;
    // Not awaited: the work goes on for as long as the run, while the start is done here.
    this.#working = this.#connector.work(credentials, run);
    this.#tell();
  }

  async #end({ disable }: { disable: boolean }): Promise<void> {
    await atMost(SETTLE_MS, this.#working);
    const { settings, state } = this.#connector;
    // Settings with a fault are not written over, even when the connector is to be disabled.
    if (disable && !settings.fault) {
      settings.current.enabled = false;
      settings.save();
      // An unreachable service no longer matters once the user has switched the connector off.
      // Other faults, such as an ended login, stay to be seen.
      if (connectionFault(state.current)?.message === t('connectors.weixinUnreachable')) {
        this.#connector.clearFault();
        this.#connector.note();
      }
    }
    this.#tell();
  }

  /** With the new login. */
  #startAgain(): void {
    if (!this.#connector.settings.current.enabled) return;
    // `disable: false` keeps the setting on, and the new start reads the credentials afresh, so
    // the next run works with the new login.
    this.stop({ disable: false })
      .then(() => this.start())
      .catch(error => this.#connector.noteFault({ message: safeError(error) }));
  }

  /** Before anything is changed: a daemon of the command-line tool that works on the folder makes room. */
  async #takeFolder(): Promise<void> {
    const { settings, state } = this.#connector;
    settings.expectSound();
    state.expectSound();
    // Callers at the same time share one attempt, and its failure reaches them all. It is
    // forgotten once settled, so a later call looks for a daemon again.
    this.#taking ??= endOtherWriter(this.#folder).finally(() => {
      this.#taking = null;
    });
    await this.#taking;
  }

  /** Until somebody has scanned the code, what is connected goes on. */
  async beginLogin(): Promise<{ status: 'waiting' }> {
    await this.#takeFolder();
    await this.#connector.login.create().catch(explainFault);
    // A new code alone doesn't bring back a login that has ended, so that fault stays; others are
    // cleared.
    if (!this.#connector.state.current.lastError?.isLoggedOut) this.#connector.clearFault();
    this.#connector.note();
    return { status: 'waiting' };
  }

  async cancelLogin(): Promise<ConnectorStatus> {
    this.#connector.login.cancel();
    this.#tell();
    return this.getStatus();
  }

  async pollLogin(code?: string) {
    const { login } = this.#connector;
    const loginResult = await login.poll(code).catch(explainFault);
    // After an expired code a new one is made at once. The caller still gets `expired`, together
    // with `qrRefreshed`, and so knows that the picture has changed.
    const qrRefreshed = loginResult === 'expired';
    if (qrRefreshed) {
      await login.create().catch(explainFault);
      this.#tell();
    }
    return { ...this.getStatus(), loginResult, qrRefreshed };
  }

  async logout(): Promise<void> {
    await this.#takeFolder();
    // The run ends before the credentials are removed, and `disable` keeps `prepare` from starting
    // without them.
    await this.stop({ disable: true });
    await this.#connector.logout();
    this.#tell();
  }

  async configure(patch: Record<string, unknown>): Promise<ConnectorStatus> {
    await this.#takeFolder();
    const { settings, state } = this.#connector;
    const next = configured(settings.current, patch);
    settings.current = next.settings;
    settings.save();
    if (next.bindings) {
      state.current.bindings = next.bindings;
      state.save();
    }
    this.#tell();
    return this.getStatus();
  }

  async pending(action: unknown, key: string, options: OperatorOptions): Promise<object> {
    await this.#takeFolder();
    const { current } = this.#connector.state;
    const outcome = operateQueue(current, action, key, options, this.#bridge.mayAnswer);
    this.#connector.touch();
    if (this.#run) this.#connector.kick(this.#run);
    return outcome;
  }

  async clearDeadLetters({ confirm }: OperatorOptions): Promise<{ cleared: number }> {
    // Asked before the folder is taken, so a call without confirmation ends no daemon.
    if (confirm !== true) throw refusal('confirmClear');
    await this.#takeFolder();
    const cleared = dismissDeadLetters(this.#connector.state.current);
    this.#connector.touch();
    return { cleared };
  }

  #updateAgents(): void {
    const { settings } = this.#connector;
    // Leaves these two fields out of the settings, so the save drops them from what is stored.
    // `settings.current` becomes a new object here; a reference taken earlier no longer sees
    // changes.
    const { vantrelUrl: _url, apiKey: _key, ...own } = settings.current;
    settings.current = { ...own, agents: aliasAgents(own.agents) };
    settings.save();
  }

  #tell(): void {
    broadcast('connector_updated', this.getStatus());
  }

  getStatus(): ConnectorStatus {
    const { settings, state, login } = this.#connector;
    // A fault of the settings hides one of the state; the second shows once the first is gone.
    const fault = settings.fault ?? state.fault;
    const isRunning = this.#run !== null;
    return describe({ settings: settings.current, state: state.current, login, fault, isRunning });
  }
}

/** The user reads it beside the code. */
function explainFault(error: unknown): never {
  // Silence and a refusal become messages for the user, the refusal's own text going to the log.
  // Any other error passes unchanged. As this never returns, `.catch(explainFault)` keeps the type
  // of the awaited result.
  if (error instanceof WeixinSilence) throw refusal('loginUnreachable');
  if (!(error instanceof WeixinRefusal)) throw error;
  console.warn('[Weixin]', error.message);
  throw refusal('loginUnfinished');
}
