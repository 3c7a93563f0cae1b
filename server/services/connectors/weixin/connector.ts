import { join } from 'node:path';
import type { AgentBridge } from '../agentBridge.ts';
import { StoredState } from '../storedState.ts';
import { getUpdates } from './api.ts';
import { WeixinDelivery } from './delivery.ts';
import { admitMessage, recoverRecords } from './inbox.ts';
import { WeixinLogin } from './login.ts';
import { moveToBot } from './newBot.ts';
import { keepReceiving } from './receiving.ts';
import {
  connectionFault,
  defaultSettings,
  emptyState,
  isVisible,
  type WeixinCredentials,
  type WeixinError,
  type WeixinSettings,
  type WeixinState,
} from './records.ts';
import { leaveToUser, takeNotices } from './repairs.ts';
import { stateWriter } from './stateText.ts';

interface Owner {
  /** The way to the agents. */
  bridge: AgentBridge;
  /** Hears of everything that the status tells. */
  onChange: () => void;
  /** Somebody has scanned the code. */
  onLogin: () => void;
}

/** A bot in WeChat: what it keeps in its folder, and how messages come and go. The folder has one such writer. */
export class WeixinConnector {
  readonly settings: StoredState<WeixinSettings>;
  readonly state: StoredState<WeixinState>;
  readonly login: WeixinLogin;
  readonly #delivery: WeixinDelivery;
  readonly #owner: Owner;

  constructor(folder: string, owner: Owner) {
    this.#owner = owner;
    this.settings = new StoredState(join(folder, 'config.json'), defaultSettings, { isShared: true });
    const stateOptions = { toText: stateWriter(), isShared: true };
    this.state = new StoredState(join(folder, 'state.json'), emptyState, stateOptions);
    this.login = new WeixinLogin(folder, (credentials, before) => this.#welcome(credentials, before));
    this.#delivery = new WeixinDelivery({
      state: () => this.state.current,
      settings: () => this.settings.current,
      credentials: () => this.login.credentials(),
      bridge: owner.bridge,
      save: () => this.touch(),
    });
  }

  /** Takes messages and has them answered until the run ends; settles when nothing of it goes on any more. */
  async work(credentials: WeixinCredentials, run: AbortSignal, { isOnce = false } = {}): Promise<void> {
    recoverRecords(this.state.current, credentials);
    this.state.isHeld = true;
    try {
      this.kick(run);
      await keepReceiving(run, {
        isOnce,
        receive: () => this.#receive(credentials, run),
        onFault: fault => this.noteFault(fault),
      });
      await this.#delivery.settled();
    } finally {
      this.state.isHeld = false;
    }
  }

  /** Goes on with what waits. */
  kick(run: AbortSignal): void {
    this.#delivery.kick(run);
  }

  /** The service hands each message out once: it is stored together with the place up to which it was read. */
  async #receive(credentials: WeixinCredentials, run: AbortSignal): Promise<void> {
    const { messages, cursor } = await getUpdates(credentials, this.state.current.syncBuf, run);
    const state = this.state.current;
    for (const message of messages) admitMessage(state, this.settings.current, credentials, message);
    if (messages.length > 0 && cursor) state.syncBuf = cursor;
    const wasFaulty = this.clearFault();
    try {
      if (messages.length > 0 || wasFaulty) this.touch();
    } finally {
      this.kick(run);
    }
  }

  /** Another bot has other messages, and whoever has connected it takes the place of the one before. */
  #welcome(login: WeixinCredentials, before: WeixinCredentials | null): void {
    const { ilink_bot_id: bot, ilink_user_id: owner } = login;
    const state = this.state.current;
    const settings = this.settings.current;
    // Earlier versions forgot who it was. With nobody else on the list, it is clear.
    const onlyOne = state.syncBotId && settings.allowFrom.length === 1 ? settings.allowFrom[0] : undefined;
    const former = before?.ilink_user_id ?? settings.formerOwner ?? onlyOne;
    const formerBot = before?.ilink_bot_id ?? state.syncBotId;
    if (formerBot && formerBot !== bot && former === owner) moveToBot(state, formerBot, bot);
    if (state.syncBotId !== bot) state.syncBuf = '';
    state.syncBotId = bot;
    delete settings.formerOwner;
    const allowed = settings.allowFrom.map(id => (id === former ? owner : id));
    settings.allowFrom = [...new Set([...allowed, owner])];
    if (former && former !== owner) {
      // Another bot has no talk with them.
      const known = before && before.ilink_bot_id !== bot ? before : login;
      void this.#delivery.takeLeave(known, takeNotices(state, former));
      leaveToUser(state, former);
    }
    // What has waited for this login goes out at once, however long that was.
    for (const record of Object.values(state.pending)) {
      record.nextRetryAt = null;
      if (connectionFault(state)?.isLoggedOut) record.queuedAt = new Date().toISOString();
    }
    this.clearFault();
    this.note();
    this.#owner.onLogin();
  }

  /** Forgets the login, but not whose place the next one takes. */
  async logout(): Promise<void> {
    const login = this.login.credentials();
    if (login) {
      await this.#delivery.takeLeave(login, takeNotices(this.state.current));
      this.settings.current.formerOwner = login.ilink_user_id;
      this.settings.save();
    }
    this.login.logout();
  }

  /** What keeps messages from coming. */
  noteFault(fault: Pick<WeixinError, 'message' | 'isLoggedOut'>): void {
    this.state.current.lastError = { ...fault, source: 'poll', at: new Date().toISOString() };
    this.note();
  }

  /** They come again. What went wrong with single messages stays: that is told in the queue. */
  clearFault(): boolean {
    const state = this.state.current;
    if (!connectionFault(state)) return false;
    const letter = Object.entries(state.deadLetters).find(([, found]) => isVisible(found));
    const message = letter?.[1].lastError;
    state.lastError = message ? { message, source: 'deadLetter', key: letter![0], deadLetter: true } : null;
    return true;
  }

  /** Stores the state and tells of it. */
  touch(): void {
    this.state.save();
    this.#owner.onChange();
  }

  /** The same for what doesn't matter enough to fail. */
  note(): void {
    try {
      if (!this.state.fault) this.state.save();
      if (!this.settings.fault) this.settings.save();
    } catch (error) {
      console.warn('[Weixin]', (error as Error).message);
    }
    this.#owner.onChange();
  }
}
