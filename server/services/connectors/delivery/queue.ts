import { setTimeout as sleep } from 'node:timers/promises';
import { t } from '../../../i18n/index.ts';
import { atMost } from '../../../shared/atMost.ts';
import { Lines } from '../../../shared/lines.ts';
import type { AgentBridge } from '../agentBridge.ts';
import { BridgeFailure } from '../bridgeFailure.ts';
import { safeError } from '../safeError.ts';
import { timeLeft } from '../timeLeft.ts';
import { isTold, noteTold } from './hints.ts';
import { newRecord, noticeKey, originOf, type QueueRecord, type QueueState } from './records.ts';
import { spokenText } from './speaker.ts';

const MAX_PROCESSED = 5000;
/** Twelve questions with their answers. */
const MAX_HISTORY = 24;
const RETRY_DELAY_MS = 2000;
const SHORTEST_PAUSE_MS = 10;
const LONGEST_PAUSE_MS = 60_000;
/** What is refused for a moment goes out again after these. */
const MOMENTS_MS = [1000, 3000, 6000];
/** For so long a platform recognises a reply that it gets again. */
const RECOGNISED_MS = 60 * 60_000;

/** What differs between the platforms. */
export interface QueuePlatform {
  state: () => QueueState;
  /** Stores the state and tells of it. */
  save: () => void;
  maxAttempts: () => number;
  bridge: AgentBridge;
  /** Nobody reads a reply twice that the platform gets again within the hour. */
  recognisesReplies: boolean;
  /** Fails as uncertain, unless the platform certainly has nothing. */
  sendReply: (record: QueueRecord, text: string, key: string) => Promise<void>;
  /** What people call an agent; nothing once it is gone. */
  nameOf: (agentId: string) => string | undefined;
  /** Hears what keeps the queue itself from its work, such as a full disk. */
  onFault: (error: Error) => void;
}

/**
 * Brings the messages of a platform to the agents and the answers back: those of one chat to one agent one after another,
 * and each step on disk before the next begins. What may have arrived is never done again unless the user says so, and what
 * a stop breaks off goes on at the next start.
 */
export class DeliveryQueue {
  readonly platform: QueuePlatform;
  readonly #lanes = new Lines();
  /** One message at a time goes to each chat, so that answers which are ready keep their order. */
  readonly #sends = new Lines();
  readonly #retries = new Set<NodeJS.Timeout>();
  /** Ends the work on a message. */
  readonly #work = new Map<string, AbortController>();
  #run: AbortSignal | null = null;
  /** Ends the pauses of replies that wait for the platform. */
  #hurry = new AbortController();

  constructor(platform: QueuePlatform) {
    this.platform = platform;
  }

  get state(): QueueState {
    return this.platform.state();
  }

  /** Works on all that waits until the signal ends the run. */
  resume(run: AbortSignal): void {
    this.#run = run;
    this.kickAll();
  }

  kickAll(): void {
    const { pending } = this.state;
    const keys = Object.keys(pending);
    // What is said about an earlier question comes before the answer to a later one.
    for (const key of keys.filter(each => pending[each]!.isNotice)) this.kick(key);
    for (const key of keys.filter(each => !pending[each]!.isNotice)) this.kick(key);
  }

  /** The platform takes messages again: nothing waits for the end of its pause. */
  hurry(): void {
    this.#hurry.abort();
    this.#hurry = new AbortController();
  }

  /** Begins nothing new until it is resumed. */
  pause(): void {
    this.#run = null;
    for (const timer of this.#retries) clearTimeout(timer);
    this.#retries.clear();
  }

  /** Waits for what the end of the run breaks off. */
  settled(timeoutMs: number): Promise<void> {
    return atMost(timeoutMs, this.#lanes.ended());
  }

  /** Whether a message has been taken before. */
  knows(key: string): boolean {
    const { processed, pending, deadLetters } = this.state;
    return key in pending || key in deadLetters || processed.includes(key);
  }

  /** Takes a message. On a full disk it is answered all the same, unless the backend ends before. */
  add(key: string, record: QueueRecord): void {
    this.state.pending[key] = record;
    try {
      this.platform.save();
    } catch (error) {
      this.platform.onFault(error as Error);
    }
    this.kick(key);
  }

  /** A message that is done with never comes again. */
  rememberProcessed(key: string): void {
    const { processed } = this.state;
    processed.push(key);
    processed.splice(0, processed.length - MAX_PROCESSED);
  }

  /** Forgets a message, also one whose agent is at work: nobody gets that answer, and the chat goes on. */
  discard(key: string): void {
    delete this.state.pending[key];
    delete this.state.deadLetters[key];
    this.rememberProcessed(key);
    this.#work.get(key)?.abort();
  }

  /** The answer may come after all: nobody is told any more that there is none. */
  withdrawNotice(key: string): void {
    const notice = noticeKey(key);
    delete this.state.pending[notice];
    this.#work.get(notice)?.abort();
  }

  kick(key: string): void {
    const run = this.#run;
    const record = this.state.pending[key];
    if (!record || !run || run.aborted) return;
    const wait = timeLeft(record.retryAt, pauseAfter(record));
    if (wait > 0) {
      const timer = setTimeout(
        () => {
          this.#retries.delete(timer);
          this.kick(key);
        },
        Math.max(wait, SHORTEST_PAUSE_MS),
      );
      this.#retries.add(timer);
      return;
    }
    this.#lanes.run(historyKey(record), () => this.#process(key, run)).catch(this.platform.onFault);
  }

  async #process(key: string, run: AbortSignal): Promise<void> {
    const record = this.state.pending[key];
    if (!record || run.aborted) return;
    if (isTold(this.state, record)) {
      this.discard(key);
      this.platform.save();
      return;
    }
    record.attempts++;
    delete record.retryAt;
    const work = new AbortController();
    this.#work.set(key, work);
    const signal = AbortSignal.any([run, work.signal]);
    let isWanted: boolean;
    try {
      if (!record.taskId && !record.reply) await this.#ask(record, signal);
      if (!record.reply) await this.#awaitReply(record, signal);
      isWanted = await this.#send(record, key, signal);
    } catch (error) {
      try {
        this.#fail(key, error, run);
      } finally {
        await this.#process(noticeKey(key), run);
      }
      return;
    } finally {
      this.#work.delete(key);
    }
    if (isWanted && !record.isNotice) this.#remember(record);
    noteTold(this.state, record);
    // A notice that was withdrawn on its way has been heard all the same, and isn't said again.
    if (isWanted || record.isNotice) this.rememberProcessed(key);
    this.platform.save();
  }

  async #ask(record: QueueRecord, signal: AbortSignal): Promise<void> {
    const { agentId, text } = record;
    this.#enter(record, 'invoking');
    const history = this.state.histories[historyKey(record)];
    const message = { agentId, text, content: spokenText(record), history, origin: originOf(record) };
    record.taskId = await this.platform.bridge.invoke(message, signal);
    this.#enter(record, 'waiting');
  }

  async #awaitReply(record: QueueRecord, signal: AbortSignal): Promise<void> {
    if (record.status !== 'waiting') this.#enter(record, 'waiting');
    const { content } = await this.platform.bridge.waitForResult(record.taskId!, signal);
    record.reply = content;
  }

  /**
   * While the platform can't be reached, the reply waits in its place before all later ones of its agent in this chat.
   * Answers whether the user still wanted it when it had gone out.
   */
  async #send(record: QueueRecord, key: string, signal: AbortSignal): Promise<boolean> {
    for (let pause = RETRY_DELAY_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
      try {
        return await this.#sends.run(record.chatId, async () => {
          signal.throwIfAborted();
          record.overtakes ??= this.#overtakes(record, key);
          await this.#sendNow(record, key, signal);
          const isWanted = key in this.state.pending;
          delete this.state.pending[key];
          return isWanted;
        });
      } catch (error) {
        if (!(error instanceof BridgeFailure && error.mark === 'unsent')) throw error;
      }
      const waiting = AbortSignal.any([signal, this.#hurry.signal]);
      await sleep(pause, undefined, { signal: waiting }).catch(() => signal.throwIfAborted());
    }
  }

  /**
   * Sends again what was refused for a moment, where nobody can read it twice; the rest of the chat waits so long. Each try
   * is on disk before it begins.
   */
  async #sendNow(record: QueueRecord, key: string, signal: AbortSignal): Promise<void> {
    for (;;) {
      const { sendingSince } = record;
      if (sendingSince && this.platform.recognisesReplies && !this.isRecognised(record)) {
        throw new BridgeFailure(record.lastError ?? t('connectors.unclear.reply'), 'invokeUncertain');
      }
      record.tries = (record.tries ?? 0) + 1;
      this.#enter(record, 'sending');
      try {
        return await this.platform.sendReply(record, this.#textOf(record), key);
      } catch (error) {
        if (!(error instanceof BridgeFailure)) throw error;
        const { mark } = error;
        const isUnsent = mark === 'unsent' || mark === 'busy';
        const isSafe = isUnsent || (mark === 'invokeUncertain' && this.platform.recognisesReplies);
        if (!isSafe) throw error;
        record.lastError = safeError(error);
        // An earlier try may have arrived all the same.
        if (isUnsent && !sendingSince) {
          delete record.sendingSince;
          record.status = 'waiting';
        }
        const pause = MOMENTS_MS[record.tries - 1];
        if (mark === 'unsent') delete record.tries;
        this.platform.save();
        if (mark === 'unsent' || !pause) throw error;
        await sleep(pause, undefined, { signal }).catch(() => signal.throwIfAborted());
      }
    }
  }

  /** Whether the platform knows what it may already have. */
  isRecognised({ sendingSince }: QueueRecord): boolean {
    return this.platform.recognisesReplies && Date.now() - Date.parse(sendingSince ?? '') < RECOGNISED_MS;
  }

  /** Says something at once, whatever else waits. */
  say(record: QueueRecord, key: string, signal: AbortSignal): Promise<void> {
    return this.#sends.run(record.chatId, () => this.#sendNow(record, key, signal));
  }

  /** Whether somebody in the chat still waits for the answer to an earlier question. */
  #overtakes({ chatId, createdAt, isNotice }: QueueRecord, key: string): boolean {
    const chat = Object.entries(this.state.pending).filter(([, record]) => record.chatId === chatId);
    const own = chat.findIndex(([other]) => other === key);
    // A notice has taken another place than its question.
    const isEarlier = (record: QueueRecord, index: number) =>
      record.createdAt < createdAt || (record.createdAt === createdAt && index < own && !isNotice);
    return chat.some(([, record], index) => !record.isNotice && isEarlier(record, index));
  }

  /** The order no longer tells whose answer it is: its agent's name does. */
  #textOf({ overtakes, agentId, reply = '' }: QueueRecord): string {
    const name = overtakes && this.platform.nameOf(agentId);
    return name ? `${name}:${reply.includes('\n') ? '\n\n' : ' '}${reply}` : reply;
  }

  #enter(record: QueueRecord, status: QueueRecord['status']): void {
    record.status = status;
    if (status === 'sending') record.sendingSince ??= new Date().toISOString();
    this.platform.save();
  }

  #remember(record: QueueRecord): void {
    const { histories } = this.state;
    const said = [
      ...(histories[historyKey(record)] ?? []),
      { role: 'user' as const, content: spokenText(record) },
      { role: 'assistant' as const, content: record.reply },
    ];
    histories[historyKey(record)] = said.slice(-MAX_HISTORY);
  }

  #fail(key: string, error: unknown, run: AbortSignal): void {
    const record = this.state.pending[key];
    if (!record) return;
    const mark = error instanceof BridgeFailure ? error.mark : null;
    if (run.aborted && !mark) {
      // What may have arrived goes out again only as long as the platform recognises it.
      if (!record.sendingSince) record.status = record.taskId ? 'waiting' : 'queued';
    } else if (mark && record.isNotice) {
      // Nobody has heard it: the next failure of the same question is told.
      delete this.state.pending[key];
      if (record.isHint) this.rememberProcessed(key);
    } else if (mark || (record.attempts >= this.platform.maxAttempts() && !record.isNotice)) {
      this.bury(key, mark === 'invokeUncertain' ? 'uncertain' : 'failed', safeError(error));
    } else {
      record.lastError = safeError(error);
      record.status = record.taskId ? 'waiting' : 'queued';
      record.retryAt = new Date(Date.now() + pauseAfter(record)).toISOString();
      this.kick(key);
    }
    this.platform.save();
  }

  /** Leaves a message to the user. Without an answer, whoever has asked is told so, once. */
  bury(key: string, status: 'uncertain' | 'failed', lastError: string): void {
    const { pending, deadLetters } = this.state;
    const record = pending[key]!;
    deadLetters[key] = { ...record, status, lastError, needsReconciliation: status === 'uncertain' };
    delete pending[key];
    const notice = noticeKey(key);
    if (record.reply || !record.expectsWord || this.knows(notice)) return;
    const { agentId, text, createdAt } = record;
    const reply = t('connectors.unanswered');
    const said = newRecord({ ...originOf(record), agentId, text });
    pending[notice] = { ...said, createdAt, reply, isNotice: true };
  }
}

const pauseAfter = ({ attempts }: QueueRecord) => Math.min(RETRY_DELAY_MS * attempts, LONGEST_PAUSE_MS);

const historyKey = ({ chatId, agentId }: QueueRecord) => `${chatId}:${agentId}`;
