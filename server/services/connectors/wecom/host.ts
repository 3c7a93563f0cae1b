/*
 * Connects a WeCom bot to agents through the platform's command-line tool, by polling chats and
 * sending replies. connect checks the login, takes a first reading if there has never been one,
 * and only then starts the poll loop and the delivery queue. Successful and failed rounds both end
 * in #save, which patches the settings from which getStatus builds what is shown. A login runs as
 * a child process beside the loop, and its end either welcomes the new login or records why it
 * failed. Sends go through run, which registers their echoes, because the history brings them back
 * among people's messages.
 */
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { WECOM_PAUSE_MS } from '../../../config.ts';
import { t } from '../../../i18n/index.ts';
import type { Program } from '../../../shared/programs/program.ts';
import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { BridgeFailure } from '../bridgeFailure.ts';
import { CliError, CliSilence, keepText, type RunOptions } from '../cli/managedProcess.ts';
import { OfficialTool } from '../cli/officialTool.ts';
import { wecomDescriptor } from '../cli/releases.ts';
import { CliHost, type HostSettings } from '../cliHost.ts';
import type { QueueRecord } from '../delivery/records.ts';
import { dictionary } from '../dictionary.ts';
import { explainLogin } from '../loginFailure.ts';
import { refusal } from '../refusals.ts';
import { hasWaitedInVain } from '../refusedAnswers.ts';
import { safeError } from '../safeError.ts';
import { splitText } from '../splitText.ts';
import { StoredState } from '../storedState.ts';
import type { ConnectorSession } from '../types.ts';
import { isAuthorized, listSessions, sendArgs } from './commands.ts';
import { expectEcho, expectNoEcho } from './echoes.ts';
import { takeMessage } from './inbox.ts';
import { expectOwnFiles } from './ownFiles.ts';
import { createPoll } from './poll.ts';
import { emptyState, type WecomSession, type WecomState } from './state.ts';

/** The platform takes no longer message. */
const MAX_MESSAGE_BYTES = 20_480;
const MAX_SHOWN_CHATS = 100;
const MAX_ERROR = 1200;

interface WecomSettings extends HostSettings {
  authStatus: 'unauthorized' | 'authorized';
  loginStatus: 'idle' | 'waiting' | 'connected';
  lastError: string | null;
  /** The platform has said so; the tool takes itself for authorised as long as it has credentials. */
  isLoggedOut: boolean;
}

/**
 * #save changes the current settings in place, so each call builds a new object; a single shared
 * default would take on those changes.
 */
const defaultSettings = (): WecomSettings => ({
  enabled: false,
  authStatus: 'unauthorized',
  loginStatus: 'idle',
  lastError: null,
  isLoggedOut: false,
  agents: dictionary(),
  pendingMaxAttempts: 3,
});

/** A bot in WeCom, whose chats are read every few seconds. */
export class WecomHost extends CliHost<WecomSettings, WecomState> {
  readonly #qrFile: string;
  #login: Program | null = null;
  /** How many logins have succeeded. */
  #logins = 0;
  /** People's messages come, as far as is known. */
  #isReceiving = true;
  /**
   * The running poll loop, for which disconnect waits. It is resolved from the start, so that a
   * stop before any connection doesn't hang.
   */
  #polling: Promise<void> = Promise.resolve();

  constructor(folder: string) {
    super('wecom', {
      tool: new OfficialTool({
        folder,
        descriptor: wecomDescriptor,
        variable: 'WECOM_CLI_CONFIG_DIR',
        notInstalled: 'wecomNotInstalled',
      }),
      settings: new StoredState(join(folder, 'host.json'), defaultSettings),
      state: new StoredState(join(folder, 'state.json'), emptyState),
      recognisesReplies: false,
    });
    this.#qrFile = join(folder, 'login-qr.png');
  }

  qrPath = () => this.#qrFile;

  /**
   * Throws before isRunning is set when the bot isn't authorised or no agent is there to answer,
   * so that neither the loop nor the queue starts.
   */
  protected async connect(run: AbortSignal): Promise<void> {
    if (!(await isAuthorized(this.tool))) {
      this.#save({ authStatus: 'unauthorized', loginStatus: 'idle' });
      throw refusal('wecomNotAuthorized');
    }
    if (this.updateAgents() === 0) throw refusal('wecomNoAgents');
    const poll = createPoll({
      tool: this.tool,
      // Asked anew at each use, so that the poll doesn't hold on to an object that a reset may
      // have replaced.
      state: () => this.state.current,
      run,
      // The settings are read for each message, so the loop works with the agents as they stand at
      // that moment.
      take: (session, message, isOld) => {
        const { agents } = this.settings.current;
        const inbox = { state: this.state.current, agents, delivery: this.delivery };
        takeMessage(inbox, session, message, isOld);
      },
      save: () => this.state.save(),
    });
    // Before anybody is told that the bot is there, so that what they write to it then counts as new.
    if (this.state.current.connectedAt === null) await poll().catch(() => {});
    // The first poll swallows its errors, an abort among them. Without this check, a connector
    // stopped during it would still be marked as running.
    run.throwIfAborted();
    this.isRunning = true;
    this.#save({ enabled: true, authStatus: 'authorized', loginStatus: 'connected', lastError: null });
    this.#polling = this.#pollUntil(run, poll);
    this.delivery.resume(run);
  }

  /**
   * Polls until the run is aborted. The pause begins when a round has ended, so rounds don't
   * overlap however slow the tool is, and a failed round is followed by the next one after the
   * same pause.
   */
  async #pollUntil(run: AbortSignal, poll: ReturnType<typeof createPoll>): Promise<void> {
    while (!run.aborted) {
      // Remembered before the call: if #logins is 1 when a poll starts and 2 when it fails, the
      // failure is dropped.
      const login = this.#logins;
      try {
        const gaps = await poll();
        if (!run.aborted) this.#noteGaps(gaps);
      } catch (error) {
        // What fails with the old login says nothing about the new one.
        if (!run.aborted && login === this.#logins) this.noteFault(error);
      }
      // An abort rejects the sleep. It is swallowed so that the loop ends by its own condition and
      // not by an error.
      await sleep(WECOM_PAUSE_MS, null, { signal: run }).catch(() => {});
    }
  }

  /**
   * Follows a successful round, so it also clears the logged-out mark and an older error. The
   * first gap is shown by name and the others are only counted: three chats with gaps give the
   * first name and a count of 2. An empty list gives null, which removes the message.
   */
  #noteGaps([first, ...others]: WecomSession[]): void {
    const { name = '', missingMessageAt: time } = first ?? {};
    const gap = first ? t('connectors.wecomGap', { name, time }) : null;
    const more = others.length > 0 ? t('connectors.wecomMoreGaps', { count: others.length }) : '';
    this.#isReceiving = true;
    // Read before #save clears it, as only the change from logged out to working is a reason to
    // hurry the queue.
    const wasLoggedOut = this.settings.current.isLoggedOut;
    this.#save({ isLoggedOut: false, lastError: gap && gap + more });
    if (wasLoggedOut) this.delivery.hurry();
  }

  protected async disconnect(): Promise<void> {
    // Cleared before the process is stopped, so that the handler in beginLogin doesn't take this
    // end for a failed login.
    const login = this.#login;
    this.#login = null;
    await Promise.all([login?.stop(), this.tool.stopAll(), this.#polling]);
  }

  /**
   * When the connector is switched off, the message that the platform can't be reached goes too,
   * since nothing tries any more. Other errors stay.
   */
  override async stop({ disable }: { disable: boolean }): Promise<void> {
    await super.stop({ disable });
    if (!disable) return;
    const { authStatus, lastError } = this.settings.current;
    this.#save({
      loginStatus: authStatus === 'authorized' ? 'connected' : 'idle',
      lastError: lastError === t('connectors.wecomUnreachable') ? null : lastError,
    });
  }

  /**
   * Starts the login and returns while it still runs; the outcome arrives in the handler on
   * closed. A second call during that time only returns the status, so one login process runs at a
   * time.
   */
  async beginLogin(): Promise<ConnectorStatus> {
    if (this.#login) return this.getStatus();
    this.tool.commands();
    // The tool refuses to write over a code that is there.
    rmSync(this.#qrFile, { force: true });
    this.#save({ loginStatus: 'waiting', authStatus: 'unauthorized', lastError: null });
    const command = ['auth', 'init', '--noninteractive', '--no-browser', '--output-qrcode', this.#qrFile];
    // It writes nowhere else than in its working folder.
    const login = this.tool.spawn(command, dirname(this.#qrFile));
    this.#login = login;
    // Collected from the start, because the reason for a failure is looked for only after the
    // process has closed.
    const outputs = [login.process.stdout!, login.process.stderr!].map(output => keepText(output));
    void login.closed.then(({ code }) => {
      // A login that was cancelled or replaced is no longer #login, and its end must change
      // nothing.
      if (this.#login !== login) return;
      this.#login = null;
      if (code === 0) this.#welcome();
      else void this.#failLogin(outputs.map(said => said()).join('\n'));
    });
    return this.getStatus();
  }

  /** What was connected before still is. */
  async #failLogin(output: string): Promise<void> {
    // #login is null by now, so this really asks the tool and restores the status. The explanation
    // is saved afterwards, because pollLogin may put a fault of its own into lastError.
    await this.pollLogin();
    this.#save({ lastError: explainLogin(output).message });
  }

  /**
   * #login has to be null before pollLogin, which would otherwise return without asking the tool.
   */
  async cancelLogin(): Promise<ConnectorStatus> {
    const login = this.#login;
    this.#login = null;
    await login?.stop();
    rmSync(this.#qrFile, { force: true });
    return this.pollLogin();
  }

  /** What has waited for this login goes out at once. */
  #welcome(): void {
    this.#logins++;
    this.#save({ authStatus: 'authorized', loginStatus: 'connected', lastError: null, isLoggedOut: false });
    this.delivery.hurry();
    // A connector that is switched off stays off. Nobody awaits this start, so its errors go into
    // the status.
    if (this.settings.current.enabled) this.start().catch(error => this.noteFault(error));
  }

  /**
   * While a login runs, the saved 'waiting' is left alone, as older credentials would otherwise
   * decide the status. isLoggedOut isn't touched either: having credentials doesn't prove that the
   * platform accepts them.
   */
  async pollLogin(): Promise<ConnectorStatus> {
    if (this.#login) return this.getStatus();
    try {
      const isReady = await isAuthorized(this.tool);
      this.#save({
        authStatus: isReady ? 'authorized' : 'unauthorized',
        loginStatus: isReady ? 'connected' : 'idle',
      });
    } catch (error) {
      this.noteFault(error);
    }
    return this.getStatus();
  }

  /**
   * Stopping comes first, so that the loop doesn't use the folder while it is deleted. With
   * connectedAt back at null, the next connection counts what is already in the chats as old.
   */
  async logout(): Promise<void> {
    await this.stop({ disable: true });
    await this.takeLeave();
    rmSync(this.tool.configFolder, { recursive: true, force: true });
    rmSync(this.#qrFile, { force: true });
    this.state.reset();
    this.#save({ authStatus: 'unauthorized', loginStatus: 'idle', lastError: null, isLoggedOut: false });
  }

  /** Whatever is sent comes back in the history, also what agents send. */
  override run = async (args: string[], options: RunOptions = {}) => {
    // Only calls with a working folder are checked; sendMessage gives none.
    if (options.cwd) expectOwnFiles(args, options.cwd);
    // Registered before the tool runs, as a poll may find the message in the history before the
    // command has returned.
    if (expectEcho(this.state.current, args)) this.touch();
    return this.tool.run(args, options).catch(error => {
      // Only what is known to be unsent is taken back. After an unclear failure the message may
      // still turn up, and must not count as a person's then.
      if (error instanceof CliError && error.isUnsent) expectNoEcho(this.state.current, args);
      throw error;
    });
  };

  listSessions = (): Promise<ConnectorSession[]> => listSessions(this.tool);

  /**
   * The cheap checks come before the list is fetched. The limit counts UTF-8 bytes: 7,000 Chinese
   * characters of three bytes each make 21,000 and are refused.
   */
  async sendMessage(chatId: unknown, text: unknown): Promise<{ success: true }> {
    if (typeof chatId !== 'string' || !chatId) throw refusal('wecomNoChat');
    if (typeof text !== 'string' || !text.trim()) throw refusal('emptyMessage');
    if (Buffer.byteLength(text) > MAX_MESSAGE_BYTES) throw refusal('wecomMessageTooLong');
    const sessions = await this.listSessions();
    if (!sessions.some(session => session.chatId === chatId)) throw refusal('wecomChatGone');
    await this.run(sendArgs(chatId, text));
    return { success: true };
  }

  /**
   * Sends the parts that are still missing. sentParts is saved after each one, so with three parts
   * and sentParts at 1, a retry sends the second and the third. This relies on the same text being
   * split the same way again.
   */
  protected async sendReply(record: QueueRecord, text: string): Promise<void> {
    if (this.settings.current.isLoggedOut) throw new BridgeFailure(t('connectors.wecomLoggedOut'), 'unsent');
    const parts = splitText(text, MAX_MESSAGE_BYTES);
    for (const part of parts.slice(record.sentParts ?? 0)) {
      await this.deliver(sendArgs(record.chatId, part)).catch(failure => {
        // A refused login normally leaves the reply waiting for the next one. It becomes permanent
        // only when hasWaitedInVain agrees, which also takes into account whether people's
        // messages still come.
        const isInVain = failure.cause?.isLoggedOut && hasWaitedInVain(record, this.#isReceiving);
        throw isInVain ? new BridgeFailure(failure.message, 'permanent', failure.cause) : failure;
      });
      record.sentParts = (record.sentParts ?? 0) + 1;
      // The next part starts its own count of attempts and doesn't inherit those of the part
      // before.
      record.tries = 1;
      this.state.save();
    }
  }

  /**
   * Tells an ended login and an unreachable platform from everything else. Only these two clear
   * #isReceiving, since an error in a single chat doesn't mean that messages have stopped. The
   * logged-out mark is only set here; a successful poll, a new login or a logout clears it.
   */
  protected noteFault(error: unknown): void {
    const isLoggedOut = error instanceof CliError && error.isLoggedOut;
    const isAway = error instanceof CliSilence || (error instanceof CliError && error.isAway);
    if (isLoggedOut || isAway) this.#isReceiving = false;
    if (isLoggedOut) this.#save({ isLoggedOut, lastError: t('connectors.wecomLoggedOut') });
    else this.#save({ lastError: isAway ? t('connectors.wecomUnreachable') : safeError(error, MAX_ERROR) });
  }

  #save(patch: Partial<WecomSettings>): void {
    const { current } = this.settings;
    // Compared before the assignment, after which nothing would differ. The comparison is by
    // identity, which suits the plain values patched here.
    const hasChanged = Object.entries(patch).some(
      ([name, value]) => current[name as keyof WecomSettings] !== value,
    );
    Object.assign(current, patch);
    if (hasChanged) this.note(this.settings);
    else this.tell();
  }

  /**
   * Overrides saved values for display without changing them. With isLoggedOut set and authStatus
   * 'authorized', it shows 'unauthorized' and 'idle', but a login in progress keeps its 'waiting'.
   */
  getStatus(): ConnectorStatus {
    const { isLoggedOut, ...settings } = this.settings.current;
    const { sessions, bindings } = this.state.current;
    const isLoggingIn = this.#login !== null;
    const authStatus = isLoggedOut ? 'unauthorized' : settings.authStatus;
    const loginStatus = isLoggedOut && !isLoggingIn ? 'idle' : settings.loginStatus;
    // The old login may fail as long as the new code is shown.
    const lastError = this.fault ?? (isLoggingIn ? null : settings.lastError);
    // Newest first: the platform's times sort correctly as text, and chats without one come last.
    // Sorting precedes the cut, so the oldest chats are those left out.
    const newest = (a: WecomSession, b: WecomSession) =>
      (b.lastMessageAt ?? '').localeCompare(a.lastMessageAt ?? '');
    return {
      ...this.commonStatus(),
      status: lastError ? 'degraded' : this.isRunning && !isLoggedOut ? 'running' : 'stopped',
      authStatus,
      loginStatus,
      lastError,
      accountLabel: authStatus === 'authorized' ? t('connectors.wecomBot') : null,
      bindings,
      discoveredChats: Object.values(sessions).sort(newest).slice(0, MAX_SHOWN_CHATS),
      capabilities: { qrLogin: true, inboundAutoRouting: true, proactiveSend: true, recovery: true },
    };
  }
}
