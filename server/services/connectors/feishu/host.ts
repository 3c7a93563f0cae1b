/*
 * Turns messages from a bot's chats into queued work for agents and sends their replies back, both
 * through an external command-line tool. A started listener hands over one JSON line per event,
 * which is parsed, checked for duplicates, routed by the settings, and then queued, answered with
 * a hint or just remembered. The login, the listener and the message handling all change the same
 * current state object, so a change made directly in it has to be followed by a note. Connecting
 * needs at least one agent and a completed login.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { atMost } from '../../../shared/atMost.ts';
import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { OfficialTool } from '../cli/officialTool.ts';
import { feishuDescriptor } from '../cli/releases.ts';
import { CliHost } from '../cliHost.ts';
import { tellWhy } from '../delivery/hints.ts';
import { newRecord, type QueueRecord } from '../delivery/records.ts';
import { refusal } from '../refusals.ts';
import { safeError } from '../safeError.ts';
import { StoredState } from '../storedState.ts';
import { configured } from './configure.ts';
import { botNameIn, readEvent, routeMessage, withoutBotName } from './events.ts';
import { refreshIdentities } from './identities.ts';
import { safeConsoleUrl } from './links.ts';
import { listen } from './listener.ts';
import { FeishuLogin } from './login.ts';
import { defaultSettings, emptyState, type FeishuSettings, type FeishuState } from './state.ts';

const STOP_MS = 2500;
/**
 * The cut is made only in the status; the stored state keeps the older chats.
 */
const MAX_SHOWN_CHATS = 100;
/** A longer text goes through the tool's standard input. */
const MAX_ARGUMENT = 30_000;

/** A bot in Feishu, whose messages the official tool tells of as they come. */
export class FeishuHost extends CliHost<FeishuSettings, FeishuState> {
  readonly #login: FeishuLogin;
  /**
   * Settles when the listener has ended; null tells disconnect that there is no listening to wait
   * for or to stop.
   */
  #listening: Promise<void> | null = null;

  constructor(folder: string) {
    super('feishu', {
      tool: new OfficialTool({
        folder,
        descriptor: feishuDescriptor,
        variable: 'LARKSUITE_CLI_CONFIG_DIR',
        notInstalled: 'feishuNotInstalled',
      }),
      settings: new StoredState(join(folder, 'config.json'), defaultSettings),
      state: new StoredState(join(folder, 'state.json'), emptyState),
      recognisesReplies: true,
    });
    this.#login = new FeishuLogin({
      tool: this.tool,
      state: () => this.state.current,
      note: patch => this.#note(patch),
      onConnected: () => {
        // Nobody awaits this start, so its failure has to be caught here and shown as the last
        // error.
        if (this.settings.current.enabled) this.start().catch(error => this.noteFault(error));
      },
    });
  }

  override async prepare(): Promise<void> {
    const { loginStatus, botStatus } = this.state.current;
    // The creation of the app has ended with the backend; the user's consent is asked for anew.
    if (loginStatus === 'waiting' && botStatus !== 'authorized')
      this.#note({ loginStatus: 'idle', verificationUrl: null });
    await super.prepare();
    // An enabled connector needs no check here, because its listener checks the identities before
    // it opens a stream.
    const isIdle = !this.fault && !this.settings.current.enabled;
    if (!isIdle || !this.tool.cli.current() || !this.#login.hasApp()) return;
    await this.#checkIdentities().catch(error => this.noteFault(error));
  }

  protected async connect(run: AbortSignal): Promise<void> {
    // Both refusals come before the setting is saved, so a refused start does not turn the
    // connector on.
    if (this.updateAgents() === 0) throw refusal('feishuNoAgents');
    if (this.state.current.authStatus !== 'authorized') throw refusal('feishuNotAuthorized');
    // Saved before the first attempt, so the connector stays enabled even if that attempt fails.
    this.settings.current.enabled = true;
    this.settings.save();
    const { started, ended } = listen({
      tool: this.tool,
      run,
      checkIdentities: () => this.#checkIdentities(),
      onEvent: line => this.#takeLine(line),
      onListening: isListening => {
        // A stream that becomes ready after the run was aborted must not resume the delivery.
        this.isRunning = isListening && !run.aborted;
        if (!this.isRunning) return this.delivery.pause();
        this.#note({ lastError: null, consoleUrl: null });
        this.delivery.resume(run);
      },
      onFault: fault => this.#note(fault),
    });
    // Kept before the await, because a failed first attempt rejects "started" while the listener
    // may go on trying; disconnect must still be able to wait for it.
    this.#listening = ended;
    await started;
  }

  override async stop({ disable }: { disable: boolean }): Promise<void> {
    await super.stop({ disable });
    // The state holds only the text of an error, so it is recognised by its message. Other errors
    // stay visible after disabling.
    const isPast = this.state.current.lastError === refusal('feishuUnreachable').message;
    if (disable && isPast) this.#note({ lastError: null });
  }

  async #checkIdentities(): Promise<FeishuState> {
    // Changes the current state in place; if it throws, nothing has been changed and the note is
    // skipped.
    await refreshIdentities(this.tool, this.state.current);
    this.note(this.state);
    return this.state.current;
  }

  #takeLine(line: string): void {
    // One bad line becomes a shown error instead of an exception in the stream's callback, so
    // later lines are still taken.
    try {
      this.#takeMessage(JSON.parse(line));
    } catch (error) {
      this.#note({ lastError: t('connectors.feishuBadEvent', { error: safeError(error) }) });
    }
  }

  #takeMessage(event: unknown): void {
    const message = readEvent(event);
    const { messageId, chatId, senderId, chatType: type } = message;
    // Comes first, so that a message delivered twice neither changes the chat's entry nor binds an
    // agent again.
    if (this.delivery.knows(messageId)) return;
    const { discoveredChats, botId } = this.state.current;
    // Chats that are not admitted are recorded too, which lets the status list them.
    discoveredChats[chatId] = { id: chatId, type, senderId, lastSeenAt: new Date().toISOString() };

    const settings = this.settings.current;
    const { agents } = settings;
    const botName = botNameIn(event, botId);
    const route = routeMessage(withoutBotName(message, botName), chatId, settings);
    const { agentId, text, isNamed: explicit } = route;
    // Naming an agent binds the chat to it and admits the chat. After "c1" has named agent "a",
    // bindings.c1 is "a" and later messages from "c1" are admitted without a name.
    if (explicit && agentId) {
      settings.bindings[chatId] = agentId;
      if (!settings.allowChats.includes(chatId)) settings.allowChats.push(chatId);
      this.note(this.settings);
    }
    const isAdmitted = explicit || settings.allowChats.includes(chatId);
    const { senderName, chatName } = message;
    const isGroup = type !== 'p2p';
    const origin = { senderId, senderName, chatId, chatName, isGroup };
    // A binding or default may point to an agent that is no longer in the settings, hence the
    // lookup.
    if (isAdmitted && agentId && agents[agentId] && text) {
      // The order matters: the routed text and the fields of the new record replace those of the
      // same name in the message.
      const record = { ...message, ...newRecord({ ...origin, agentId, text }), explicit };
      this.delivery.add(messageId, record);
      return;
    }
    // In groups people talk to each other, and to other bots.
    const isForBot = message.content.trim() !== '' && (!isGroup || botName !== null);
    // For a chat that is not admitted, the hint is given no agent, even if the routing found one.
    const meant = isAdmitted ? route : { ...route, agentId: null };
    if (isForBot) tellWhy(this.delivery, { key: messageId, origin, route: meant, agents });
    else this.delivery.rememberProcessed(messageId);
    this.touch();
  }

  protected async sendReply({ chatId }: QueueRecord, reply: string, messageId: string): Promise<void> {
    // A reply that is just "-" would be read as the sign for standard input, so it goes that way
    // itself. With 30,000 characters a reply is still an argument, with 30,001 it is not.
    const isLong = reply === '-' || reply.length > MAX_ARGUMENT;
    // A text that begins with "@" would name a file to send.
    const text = isLong ? '-' : reply.replace(/^@/, '@@');
    // The key depends only on the message answered, so a repeated send carries the same key and
    // can be recognised as a repeat.
    const target = ['--chat-id', chatId, '--text', text, '--idempotency-key', `vantrel:${messageId}`];
    const input = isLong ? { input: reply } : {};
    await this.deliver(['im', '+messages-send', ...target, '--as', 'bot'], input).catch(failure => {
      const consoleUrl = safeConsoleUrl(failure.cause.consoleUrl);
      // The link is kept for the user, and the failure is thrown on so that the caller still
      // learns of it.
      if (consoleUrl) this.#note({ consoleUrl });
      throw failure;
    });
  }

  async configure(patch: Record<string, unknown>): Promise<ConnectorStatus> {
    this.settings.expectSound();
    this.settings.current = configured(this.settings.current, patch);
    this.settings.save();
    this.tell();
    this.delivery.kickAll();
    return this.getStatus();
  }

  protected override updateAgents(): number {
    const count = super.updateAgents();
    const { agents, defaultAgentId } = this.settings.current;
    // A missing or stale default is replaced only when the choice is clear: with just agent "a" it
    // becomes "a", with none or with "a" and "b" it becomes null.
    if (!defaultAgentId || !agents[defaultAgentId]) {
      this.settings.current.defaultAgentId = count === 1 ? Object.keys(agents)[0]! : null;
      this.settings.save();
    }
    return count;
  }

  protected async disconnect(): Promise<void> {
    const listening = this.#listening;
    // Cleared before the wait, so a second call finds no listener and does not stop the service
    // again.
    this.#listening = null;
    await Promise.all([this.#login.stopSetup(), listening && atMost(STOP_MS, listening)]);
    // A service of the tool goes on without it.
    if (!listening || !this.tool.cli.current()) return;
    // If stopping fails, the status is asked for instead; a failure of both is ignored, so that
    // disconnecting still completes.
    await this.tool
      .run(['event', 'stop'], { timeoutMs: 10_000 })
      .catch(() => this.tool.run(['event', 'status', '--json'], { timeoutMs: 5000 }))
      .catch(() => {});
  }

  async beginLogin(): Promise<ConnectorStatus> {
    await this.#login.begin();
    return this.getStatus();
  }

  async pollLogin(): Promise<ConnectorStatus> {
    await this.#login.renew();
    return this.getStatus();
  }

  async completeLogin(): Promise<ConnectorStatus> {
    // The connector is started without being awaited, so the status returned may not say "running"
    // yet.
    await this.#login.complete();
    return this.getStatus();
  }

  async cancelLogin(): Promise<ConnectorStatus> {
    await this.#login.cancel();
    return this.getStatus();
  }

  async logout(): Promise<void> {
    // The login's commands and the listener are ended before the folder they use is deleted.
    await Promise.all([this.#login.cancel(), this.stop({ disable: true })]);
    await this.takeLeave();
    if (this.tool.cli.current()) {
      await this.tool.run(['auth', 'logout', '--json'], { timeoutMs: 15_000 }).catch(() => {});
    }
    // Without this folder hasApp is false, so the next login begins by creating an app again.
    rmSync(this.tool.configFolder, { recursive: true, force: true });
    this.state.reset();
    this.tell();
  }

  protected noteFault(error: unknown): void {
    this.#note({ lastError: safeError(error) });
  }

  #note(patch: Partial<FeishuState>): void {
    Object.assign(this.state.current, patch);
    this.note(this.state);
  }

  getStatus(): ConnectorStatus {
    const { discoveredChats, ...state } = this.state.current;
    const { defaultAgentId, allowChats, bindings } = this.settings.current;
    // A fault of the host takes precedence over the stored error. Either one gives "degraded", but
    // only while the connector is not running.
    const lastError = this.fault ?? state.lastError;
    return {
      ...this.commonStatus(),
      status: this.isRunning ? 'running' : lastError ? 'degraded' : 'stopped',
      authStatus: state.authStatus,
      loginStatus: state.loginStatus,
      botStatus: state.botStatus,
      userStatus: state.userStatus,
      accountLabel: state.accountLabel,
      userLabel: state.userLabel,
      lastError,
      verificationUrl: state.verificationUrl,
      consoleUrl: state.consoleUrl,
      defaultAgentId,
      allowChats,
      bindings,
      discoveredChats: Object.values(discoveredChats)
        .sort((a, b) => (b.lastSeenAt ?? '').localeCompare(a.lastSeenAt ?? ''))
        .slice(0, MAX_SHOWN_CHATS),
      capabilities: {
        qrLogin: false,
        oauthLogin: true,
        inboundAutoRouting: true,
        proactiveSend: true,
        recovery: true,
      },
    };
  }
}
