import { setTimeout as sleep } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { atMost } from '../../../shared/atMost.ts';
import type { AgentBridge } from '../agentBridge.ts';
import { BridgeFailure } from '../bridgeFailure.ts';
import { hasWaitedInVain } from '../refusedAnswers.ts';
import { safeError } from '../safeError.ts';
import { timeLeft } from '../timeLeft.ts';
import { WeixinRefusal, WeixinSilence } from './api.ts';
import {
  connectionFault,
  type WeixinCredentials,
  type WeixinDeadLetter,
  type WeixinError,
  type WeixinRecord,
  type WeixinSettings,
  type WeixinState,
  type WeixinTask,
} from './records.ts';
import { addNotice, quarantineMessage } from './repairs.ts';
import { contentOf, sendReply } from './replies.ts';

const HOUR_MS = 60 * 60_000;
const MAX_HISTORY = 24;
/** After the first failed attempt, and so on. */
const PAUSES_MS = [2000, 10_000, 30_000, 120_000];
const LONGEST_SILENCE_MS = 60_000;
/** How soon a waiting lane sees what the user has decided. */
const LOOK_MS = 1000;
const LEAVE_MS = 10_000;

export interface WeixinPlatform {
  state: () => WeixinState;
  settings: () => WeixinSettings;
  credentials: () => WeixinCredentials | null;
  bridge: AgentBridge;
  /** Stores the state and tells of it. */
  save: () => void;
}

/** The attempt is over, and nothing is known that speaks against the next one. */
class CutShort extends Error {}

/** Brings messages to the agents and the answers back; each lane by itself, so that nobody waits for a slow agent of others. */
export class WeixinDelivery {
  readonly #platform: WeixinPlatform;
  readonly #lanes = new Map<string, Promise<void>>();

  constructor(platform: WeixinPlatform) {
    this.#platform = platform;
  }

  /** Works on all that waits, until the signal ends the run. */
  kick(run: AbortSignal): void {
    for (const { lane, blocked } of Object.values(this.#platform.state().pending)) {
      if (blocked || this.#lanes.has(lane)) continue;
      // It begins when it is in the list, and leaves that as soon as there is nothing more to do.
      const work = Promise.resolve().then(() => this.#runLane(lane, run));
      this.#lanes.set(
        lane,
        work.catch(error => this.#note(error, { source: 'lane', lane })),
      );
    }
  }

  /** Says what is left to say over a login that ends, as far as the service can be reached. */
  async takeLeave(login: WeixinCredentials, notices: [string, WeixinRecord][]): Promise<void> {
    const tell = async () => {
      for (const [key, record] of notices) await this.#send(key, record, record.reply!, [], login);
    };
    await atMost(LEAVE_MS, tell()).catch(() => {});
  }

  async settled(): Promise<void> {
    await Promise.all(this.#lanes.values());
  }

  async #runLane(lane: string, run: AbortSignal): Promise<void> {
    try {
      await this.#workThrough(lane, run);
    } finally {
      this.#lanes.delete(lane);
    }
  }

  async #workThrough(lane: string, run: AbortSignal): Promise<void> {
    let silences = 0;
    for (let next = this.#nextOf(lane); next && !run.aborted; next = this.#nextOf(lane)) {
      const [key, record] = next;
      const wait = timeLeft(record.nextRetryAt, PAUSES_MS.at(-1)!);
      if (wait > 0) {
        await sleep(Math.min(wait, LOOK_MS), undefined, { signal: run }).catch(() => {});
        continue;
      }
      try {
        await this.#attempt(key, record, run);
        silences = 0;
      } catch (error) {
        if (run.aborted || error instanceof CutShort) return;
        if (!this.#isWanted(key)) continue;
        // What says nothing against the message doesn't count as an attempt.
        if (!isPassing(error)) this.#fail(key, record, error);
        else if (error instanceof WeixinRefusal && hasWaitedInVain(record, this.#isReceiving()))
          this.#fail(key, record, error, { isFinal: true });
        else this.#postpone(record, error, 2000 * 2 ** silences++);
      }
      this.#platform.save();
    }
  }

  /** The record that waits longest. One that the user has to decide about lets the others pass. */
  #nextOf(lane: string): [string, WeixinRecord] | undefined {
    return Object.entries(this.#platform.state().pending)
      .filter(([, record]) => record.lane === lane && !record.blocked)
      .sort(([, a], [, b]) => a.seq - b.seq)[0];
  }

  /** Its outcome is stored by whoever calls this. */
  async #attempt(key: string, record: WeixinRecord, run: AbortSignal): Promise<void> {
    const { state, settings } = this.#platform;
    const isTooOld = Date.now() - Date.parse(record.queuedAt) > settings().pendingMaxAgeHours * HOUR_MS;
    // It takes the user to log in again, which may be after a weekend.
    if (isTooOld && !connectionFault(state())?.isLoggedOut) return this.#giveUp(key, record, 'max_age');
    if (record.reply !== undefined) {
      record.sentClientIds ??= [];
      await this.#send(key, record, record.reply, record.sentClientIds);
    } else {
      const task = await this.#ask(key, record, run);
      if (!task) return;
      await this.#awaitReply(task, run);
      if (!this.#isWanted(key)) return;
      await this.#send(key, record, contentOf(task.reply), task.sentClientIds);
    }
    delete state().tasks[key];
    delete state().pending[key];
    state().processed.push(key);
  }

  #isReceiving = () => connectionFault(this.#platform.state()) === null;

  /** The user may have given the message up meanwhile. */
  #isWanted = (key: string) => key in this.#platform.state().pending;

  /** Asks the agent, once; null when nobody knows whether it was asked before. */
  async #ask(key: string, record: WeixinRecord, run: AbortSignal): Promise<WeixinTask | null> {
    const { state, bridge, save } = this.#platform;
    const known = state().tasks[key];
    if (known?.taskId) return known;
    if (known) {
      record.blocked = true;
      record.lastError = t('connectors.unclear.question');
      addNotice(state(), key);
      return null;
    }
    const { agentId = '', text = '', message, lane } = record;
    const history = [...(state().histories[lane] ?? [])];
    const task: WeixinTask = {
      ...{ kind: 'agent', agentId, text, message, lane, history, taskId: null, invokeState: 'calling' },
      ...{ reply: null, sentClientIds: [], historyCommitted: false },
    } as WeixinTask;
    state().tasks[key] = task;
    save();
    try {
      const origin = { senderId: message.from_user_id, chatId: message.from_user_id };
      task.taskId = await bridge.invoke({ agentId, content: text, text, history, origin }, run);
      task.invokeState = 'accepted';
    } catch (error) {
      const mark = error instanceof BridgeFailure ? error.mark : null;
      if (mark === 'unsent') {
        delete state().tasks[key];
        throw error;
      }
      const wasRefused = mark === 'permanent';
      task.invokeState = wasRefused ? 'rejected' : 'uncertain';
      record.attempts++;
      record.lastError = safeError(error);
      record.blocked = !wasRefused;
      if (wasRefused) this.#giveUp(key, record, 'manual_review');
      else addNotice(state(), key);
      return null;
    }
    save();
    return task;
  }

  async #awaitReply(task: WeixinTask, run: AbortSignal): Promise<void> {
    const { state, bridge, save } = this.#platform;
    task.reply ??= await bridge.waitForResult(task.taskId!, run);
    if (!task.historyCommitted) {
      const answer = typeof task.reply === 'string' ? { content: task.reply } : task.reply;
      const { histories } = state();
      const said = [
        ...(histories[task.lane] ?? []),
        { role: 'user' as const, content: task.text },
        { role: 'assistant' as const, ...answer },
      ];
      histories[task.lane] = said.slice(-MAX_HISTORY);
      task.historyCommitted = true;
    }
    save();
  }

  async #send(
    key: string,
    { message }: WeixinRecord,
    text: string,
    sent: string[],
    login = this.#platform.credentials(),
  ): Promise<void> {
    const { state, save } = this.#platform;
    if (!login) throw new CutShort();
    await sendReply(login, {
      to: message.from_user_id,
      text,
      prefix: `vantrel-${key}`,
      sent,
      // Older ones expire.
      contextToken: () => state().contexts[contactOf(login, message)] ?? message.context_token ?? '',
      onSent(clientId) {
        sent.push(clientId);
        save();
      },
    });
  }

  #fail(
    key: string,
    record: WeixinRecord,
    error: unknown,
    { isFinal = error instanceof BridgeFailure && error.mark === 'permanent' } = {},
  ): void {
    record.attempts++;
    this.#postpone(record, error, PAUSES_MS[record.attempts - 1] ?? PAUSES_MS.at(-1)!);
    if (isFinal || record.attempts >= this.#platform.settings().pendingMaxAttempts) {
      this.#giveUp(key, record, 'max_attempts');
      this.#note(error, { source: 'deadLetter', key, deadLetter: true });
    } else {
      this.#note(error, { source: 'pending', key });
    }
  }

  /** Leaves a message to the user, and tells whoever has asked. A notice that can't be sent is of no use to anybody. */
  #giveUp(key: string, { isNotice }: WeixinRecord, reason: NonNullable<WeixinDeadLetter['reason']>): void {
    const state = this.#platform.state();
    if (isNotice) {
      delete state.pending[key];
      state.processed.push(key);
    } else {
      quarantineMessage(state, key, reason);
      addNotice(state, key);
    }
  }

  #postpone(record: WeixinRecord, error: unknown, pauseMs: number): void {
    record.lastError = safeError(error);
    const pause = Math.min(pauseMs, isPassing(error) ? LONGEST_SILENCE_MS : pauseMs);
    record.nextRetryAt = new Date(Date.now() + pause).toISOString();
  }

  /** That no messages come is worse, and stays. */
  #note(error: unknown, where: Partial<WeixinError>): void {
    const state = this.#platform.state();
    if (connectionFault(state)) return;
    state.lastError = { message: safeError(error), at: new Date().toISOString(), ...where };
  }
}

/** The other side can't be reached, takes nothing for the moment, or waits for a new login. */
const isPassing = (error: unknown) =>
  error instanceof WeixinSilence ||
  (error instanceof WeixinRefusal && (error.isLoggedOut || error.isBusy)) ||
  (error instanceof BridgeFailure && error.mark === 'unsent');

/** One person who writes to one bot. */
export const contactOf = (
  { ilink_bot_id: bot }: WeixinCredentials,
  message: { from_user_id: string },
): string => `${bot}:${message.from_user_id}`;
