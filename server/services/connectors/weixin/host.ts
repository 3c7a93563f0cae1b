import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { atMost } from '../../../shared/atMost.ts';
import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { createAgentBridge } from '../agentBridge.ts';
import { aliasAgents, followAgents } from '../agents.ts';
import { refuse } from '../refusals.ts';
import { RunSwitch } from '../runSwitch.ts';
import { safeError } from '../safeError.ts';
import { StoredState } from '../storedState.ts';
import type { ConnectorHost, OperatorOptions } from '../types.ts';
import { getUpdates } from './api.ts';
import { configured } from './configure.ts';
import { WeixinDelivery } from './delivery.ts';
import { admitMessage, recoverRecords } from './inbox.ts';
import { WeixinLogin } from './login.ts';
import { endOtherWriter } from './otherWriter.ts';
import { keepReceiving } from './receiving.ts';
import {
  defaultSettings,
  emptyState,
  isVisible,
  type WeixinCredentials,
  type WeixinError,
} from './records.ts';
import { dismissDeadLetters, operateQueue, viewQueue } from './repairs.ts';
import { stateWriter } from './stateText.ts';
import { describe } from './status.ts';

const SETTLE_MS = 2500;

/** A bot in WeChat, which its owner, and whom they allow, write to. */
export class WeixinHost implements ConnectorHost {
  readonly id = 'weixin';
  readonly #folder: string;
  readonly #settings;
  readonly #state;
  readonly #login: WeixinLogin;
  readonly #bridge = createAgentBridge('weixin');
  readonly #delivery: WeixinDelivery;
  readonly #switch: RunSwitch;
  /** While messages are received. */
  #run: AbortSignal | null = null;
  #receiving: Promise<void> = Promise.resolve();
  #taking: Promise<void> | null = null;

  constructor(folder: string) {
    this.#folder = folder;
    this.#settings = new StoredState(join(folder, 'config.json'), defaultSettings);
    this.#state = new StoredState(join(folder, 'state.json'), emptyState, stateWriter());
    this.#login = new WeixinLogin(folder, credentials => this.#welcome(credentials));
    this.#delivery = new WeixinDelivery({
      state: () => this.#state.current,
      settings: () => this.#settings.current,
      credentials: () => this.#login.credentials(),
      bridge: this.#bridge,
      save: () => this.#touch(),
    });
    this.#switch = new RunSwitch({
      isRunning: () => this.#run !== null,
      begin: run => this.#begin(run),
      end: options => this.#end(options),
    });
  }

  qrPath = () => this.#login.qrFile;
  queue = () => viewQueue(this.#state.current);

  async prepare(): Promise<void> {
    if (this.#settings.current.enabled) await this.start();
  }

  /** The folder has one writer: a daemon of the command-line tool that still runs makes room, once. */
  async #takeFolder(): Promise<void> {
    this.#taking ??= endOtherWriter(this.#folder).then(hasEnded => {
      if (hasEnded) this.#state.read();
    });
    try {
      await this.#taking;
    } catch (error) {
      this.#taking = null;
      throw error;
    }
  }

  async start(): Promise<ConnectorStatus> {
    await this.#switch.start();
    return this.getStatus();
  }

  stop(options: { disable: boolean }): Promise<void> {
    this.#run = null;
    return this.#switch.stop(options);
  }

  async #begin(run: AbortSignal): Promise<void> {
    this.#settings.expectSound();
    this.#state.expectSound();
    await this.#takeFolder();
    this.#updateAgents();
    const credentials = this.#login.credentials();
    if (!credentials) throw refuse('weixinNotConnected');
    if (Object.keys(this.#settings.current.agents).length === 0) throw refuse('weixinNoAgents');
    run.throwIfAborted();
    this.#settings.current.enabled = true;
    this.#settings.save();
    recoverRecords(this.#state.current, credentials);
    const unfollow = followAgents(() => {
      this.#updateAgents();
      this.#tell();
    });
    run.addEventListener('abort', unfollow, { once: true });
    this.#run = run;
    this.#delivery.kick(run);
    this.#receiving = keepReceiving(run, {
      receive: () => this.#receive(credentials, run),
      onFault: fault => this.#noteFault(fault),
    });
    this.#tell();
  }

  async #end({ disable }: { disable: boolean }): Promise<void> {
    await atMost(SETTLE_MS, Promise.all([this.#receiving, this.#delivery.settled()]));
    if (disable && !this.#settings.fault) {
      this.#settings.current.enabled = false;
      this.#settings.save();
    }
    this.#tell();
  }

  /** The service hands each message out once: it is stored together with the place up to which it was read. */
  async #receive(credentials: WeixinCredentials, run: AbortSignal): Promise<void> {
    const { messages, cursor } = await getUpdates(credentials, this.#state.current.syncBuf, run);
    const state = this.#state.current;
    for (const message of messages) admitMessage(state, this.#settings.current, credentials, message);
    if (messages.length > 0 && cursor) state.syncBuf = cursor;
    const wasFaulty = this.#clearPollFault();
    try {
      if (messages.length > 0 || wasFaulty) this.#touch();
    } finally {
      this.#delivery.kick(run);
    }
  }

  /** Somebody has scanned the code. Another bot has other messages. */
  #welcome(credentials: WeixinCredentials): void {
    const state = this.#state.current;
    if (state.syncBotId !== credentials.ilink_bot_id) state.syncBuf = '';
    state.syncBotId = credentials.ilink_bot_id;
    this.#clearPollFault();
    const { current } = this.#settings;
    if (current.allowFrom.length === 0) current.allowFrom = [credentials.ilink_user_id];
    this.#note();
    if (current.enabled) this.start().catch(error => this.#noteFault({ message: safeError(error) }));
  }

  async beginLogin(): Promise<ConnectorStatus> {
    this.#state.expectSound();
    await this.#takeFolder();
    if (this.#run) await this.stop({ disable: false });
    await this.#login.create();
    this.#clearPollFault();
    this.#note();
    return this.getStatus();
  }

  async pollLogin(code?: string) {
    const loginResult = await this.#login.poll(code);
    const isExpired = loginResult === 'expired';
    if (isExpired) {
      await this.#login.create();
      this.#tell();
    }
    return { ...this.getStatus(), loginResult, qrRefreshed: isExpired };
  }

  async logout(): Promise<void> {
    await this.#takeFolder();
    await this.stop({ disable: true });
    this.#login.logout();
    this.#tell();
  }

  async configure(patch: Record<string, unknown>): Promise<ConnectorStatus> {
    this.#settings.expectSound();
    await this.#takeFolder();
    const { settings, bindings } = configured(this.#settings.current, patch);
    this.#settings.current = settings;
    this.#settings.save();
    if (bindings) {
      this.#state.current.bindings = bindings;
      this.#state.save();
    }
    this.#tell();
    return this.getStatus();
  }

  async pending(action: unknown, key: string, options: OperatorOptions): Promise<object> {
    this.#state.expectSound();
    await this.#takeFolder();
    const outcome = operateQueue(this.#state.current, action, key, options, this.#bridge.mayAnswer);
    this.#touch();
    if (this.#run) this.#delivery.kick(this.#run);
    return outcome;
  }

  async clearDeadLetters({ confirm }: OperatorOptions): Promise<{ cleared: number }> {
    if (confirm !== true) throw refuse('confirmClear');
    this.#state.expectSound();
    await this.#takeFolder();
    const cleared = dismissDeadLetters(this.#state.current);
    this.#touch();
    return { cleared };
  }

  #updateAgents(): void {
    const { vantrelUrl: _url, apiKey: _key, ...settings } = this.#settings.current;
    this.#settings.current = { ...settings, agents: aliasAgents(settings.agents) };
    this.#settings.save();
  }

  #noteFault(fault: Pick<WeixinError, 'message' | 'isLoggedOut'>): void {
    this.#state.current.lastError = { ...fault, source: 'poll', at: new Date().toISOString() };
    this.#note();
  }

  /** What went wrong with single messages stays: that is told in the queue. */
  #clearPollFault(): boolean {
    const state = this.#state.current;
    if (!state.lastError || (state.lastError.source ?? 'poll') !== 'poll') return false;
    const letter = Object.entries(state.deadLetters).find(([, found]) => isVisible(found));
    const message = letter?.[1].lastError;
    state.lastError = message ? { message, source: 'deadLetter', key: letter![0], deadLetter: true } : null;
    return true;
  }

  /** Stores the state and tells of it. */
  #touch(): void {
    this.#state.save();
    this.#tell();
  }

  /** The same for what doesn't matter enough to fail. */
  #note(): void {
    try {
      if (!this.#state.fault) this.#state.save();
      if (!this.#settings.fault) this.#settings.save();
    } catch (error) {
      console.warn('[Connectors] weixin:', (error as Error).message);
    }
    this.#tell();
  }

  #tell(): void {
    broadcast('connector_updated', this.getStatus());
  }

  getStatus(): ConnectorStatus {
    return describe({
      settings: this.#settings.current,
      state: this.#state.current,
      login: this.#login,
      fault: this.#settings.fault ?? this.#state.fault,
      isRunning: this.#run !== null,
    });
  }
}
