import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { atMost } from '../../shared/atMost.ts';
import type { ConnectorAgents, ConnectorId, ConnectorStatus } from '../../shared/records/connectors.ts';
import { cancel } from '../turns/index.ts';
import { createAgentBridge } from './agentBridge.ts';
import { aliasAgents, followAgents } from './agents.ts';
import { BridgeFailure, type FailureMark } from './bridgeFailure.ts';
import { CliError, type RunOptions } from './cli/managedProcess.ts';
import type { OfficialTool } from './cli/officialTool.ts';
import { DeliveryQueue } from './delivery/queue.ts';
import { countQueue, noticeKey, type QueueRecord, type QueueState, viewQueue } from './delivery/records.ts';
import { clearQueue, operateQueue, recoverQueue } from './delivery/repairs.ts';
import { RunSwitch } from './runSwitch.ts';
import type { StoredState } from './storedState.ts';
import { nextTelling } from './tellings.ts';
import type { ConnectorHost, OperatorOptions } from './types.ts';

/** How long what a stop breaks off may take to notice it. */
const SETTLE_MS = 2500;
const LEAVE_MS = 10_000;

export interface HostSettings {
  enabled: boolean;
  agents: ConnectorAgents;
  pendingMaxAttempts: number;
}

interface HostParts<Settings extends object, State extends object> {
  tool: OfficialTool;
  settings: StoredState<Settings>;
  state: StoredState<State>;
  /** Whether the platform recognises a reply that it gets a second time. */
  recognisesReplies: boolean;
}

/** A platform that is reached by its official command-line tool. */
export abstract class CliHost<Settings extends HostSettings, State extends QueueState>
  implements ConnectorHost
{
  readonly id: ConnectorId;
  protected readonly tool: OfficialTool;
  protected readonly settings: StoredState<Settings>;
  protected readonly state: StoredState<State>;
  protected readonly delivery: DeliveryQueue;
  /** Messages are received. */
  protected isRunning = false;
  readonly #switch = new RunSwitch({
    isRunning: () => this.isRunning,
    begin: run => this.#begin(run),
    end: options => this.#end(options),
  });

  constructor(id: ConnectorId, parts: HostParts<Settings, State>) {
    this.id = id;
    this.tool = parts.tool;
    this.settings = parts.settings;
    this.state = parts.state;
    this.delivery = new DeliveryQueue({
      bridge: createAgentBridge(id),
      state: () => this.state.current,
      save: () => this.touch(),
      maxAttempts: () => this.settings.current.pendingMaxAttempts,
      recognisesReplies: parts.recognisesReplies,
      sendReply: (record, text, key) => this.sendReply(record, text, key),
      nameOf: agentId => this.settings.current.agents[agentId]?.alias,
      onFault: error => this.noteFault(error),
    });
  }

  abstract beginLogin(): Promise<ConnectorStatus>;
  abstract cancelLogin(): Promise<ConnectorStatus>;
  abstract logout(): Promise<void>;
  abstract getStatus(): ConnectorStatus;
  /** Checks that everything is there, and begins to receive messages. */
  protected abstract connect(run: AbortSignal): Promise<void>;
  /** Ends what the end of the run doesn't end by itself. */
  protected abstract disconnect(): Promise<void>;
  protected abstract sendReply(record: QueueRecord, text: string, key: string): Promise<void>;
  /** Shows the user what went wrong. */
  protected abstract noteFault(error: unknown): void;

  async prepare(): Promise<void> {
    if (this.fault) return;
    if (recoverQueue(this.delivery)) this.state.save();
    if (this.settings.current.enabled) await this.start();
  }

  async start(): Promise<ConnectorStatus> {
    await this.#switch.start();
    return this.getStatus();
  }

  stop(options: { disable: boolean }): Promise<void> {
    this.isRunning = false;
    this.delivery.pause();
    return this.#switch.stop(options);
  }

  async #begin(run: AbortSignal): Promise<void> {
    this.settings.expectSound();
    this.state.expectSound();
    const unfollow = followAgents(() => {
      this.updateAgents();
      this.tell();
    });
    run.addEventListener('abort', unfollow, { once: true });
    await this.connect(run);
  }

  async #end({ disable }: { disable: boolean }): Promise<void> {
    await Promise.all([this.disconnect(), this.delivery.settled(SETTLE_MS)]);
    if (disable && !this.settings.fault) {
      this.settings.current.enabled = false;
      this.settings.save();
    }
    this.tell();
  }

  /**
   * Before the bot leaves: agents stop working for people there, who hear that no answer will come, as far as the platform can
   * be reached.
   */
  protected async takeLeave(): Promise<void> {
    const open = Object.entries(this.state.current.pending).filter(([, record]) => !record.reply);
    for (const [, { taskId }] of open) if (taskId) cancel(taskId);
    const reply = t('connectors.unanswered');
    const signal = AbortSignal.timeout(LEAVE_MS);
    const told = open
      .filter(([, record]) => record.expectsWord)
      .map(([key, record]) => this.delivery.say({ ...record, reply }, noticeKey(key), signal));
    await atMost(LEAVE_MS, Promise.allSettled(told));
  }

  queue = () => viewQueue(this.state.current);
  pending = (action: unknown, key: string, options: OperatorOptions) =>
    operateQueue(this.delivery, action, key, options);
  clearDeadLetters = (options: OperatorOptions) => clearQueue(this.delivery, options);

  run = (args: string[], options?: RunOptions) => this.tool.run(args, options);
  checkUpdate = () => this.tool.cli.checkUpdate();
  activate = (version: unknown) => this.#switchTool(() => this.tool.cli.activate(version));
  rollback = () => this.#switchTool(() => this.tool.cli.rollback());

  async install(version?: string): Promise<ConnectorStatus> {
    await this.tool.cli.install(version);
    this.tell();
    return this.getStatus();
  }

  async #switchTool<Result>(change: () => Promise<Result>): Promise<Result> {
    const { enabled } = this.settings.current;
    if (enabled) await this.stop({ disable: false });
    try {
      return await change();
    } finally {
      if (enabled) await this.start().catch(error => this.noteFault(error));
      this.tell();
    }
  }

  /** Sends something to people, who may have got it even if this fails. */
  protected async deliver(args: string[], options?: RunOptions): Promise<void> {
    try {
      await this.run(args, options);
    } catch (error) {
      throw new BridgeFailure((error as Error).message, markOf(error), error);
    }
  }

  /** Why the connector's own files can't be used; null if they can. */
  protected get fault(): string | null {
    return this.settings.fault ?? this.state.fault;
  }

  /** Brings the list of agents up to date; answers how many there are. */
  protected updateAgents(): number {
    this.settings.current.agents = aliasAgents(this.settings.current.agents);
    this.settings.save();
    return Object.keys(this.settings.current.agents).length;
  }

  /** Stores the state and tells of it. */
  protected touch(): void {
    this.state.save();
    this.tell();
  }

  /** The same for what doesn't matter enough to fail: on a full disk it is only told. */
  protected note(file: StoredState<Settings> | StoredState<State>): void {
    try {
      if (!this.fault) file.save();
    } catch (error) {
      console.warn(`[Connectors] ${this.id}:`, (error as Error).message);
    }
    this.tell();
  }

  protected tell(): void {
    broadcast('connector_updated', this.getStatus());
  }

  protected commonStatus() {
    const { enabled, agents } = this.settings.current;
    const queueCounts = countQueue(this.state.current);
    return {
      id: this.id,
      type: this.id,
      toldAt: nextTelling(),
      enabled,
      agents,
      queueCounts,
      undecided: queueCounts.deadLetters,
      cliVersions: this.tool.cli.getStatus(),
    };
  }
}

function markOf(error: unknown): FailureMark {
  if (!(error instanceof CliError && error.isUnsent)) return 'invokeUncertain';
  return error.isBusy ? 'busy' : 'unsent';
}
