/*
 * Offers the agents behind one gateway through the interface that all adapters share. Credentials
 * are loaded first, since the connection is built with them; the connection's events are then
 * passed on, and chat frames also go through readChatEvent to leave as messages. In the other
 * direction, send makes sure of the agent's session and then hands over the message as JSON text.
 * Its promise only tells whether the gateway took the message, while the reply comes later as
 * events. Listing and sending need a ready connection.
 */
import { EventEmitter } from 'node:events';
import { GATEWAY_TOKEN } from '../../../../config.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type {
  AdapterEvents,
  AdapterMessage,
  AdapterOptions,
  AgentAdapter,
  ListedAgent,
  OutsideAcceptance,
  SendFailure,
} from '../types.ts';
import { ConnectionManager } from './connection.ts';
import { CredentialManager, type DeviceCredentials } from './credentials.ts';
import { formatMessage, type Payload, readChatEvent, sessionKeyOf } from './frames.ts';

const DEFAULT_URL = 'ws://127.0.0.1:9999';

interface OpenClawOptions extends AdapterOptions {
  maxReconnectAttempts?: number;
  reconnectDelay?: number;
}

interface GatewayAgent {
  id: string;
  name?: string;
}

interface SentMessage {
  runId?: string;
  messageId?: string;
}

/** The agents of an OpenClaw gateway, to which this computer is a device that its operator has approved. */
export class OpenClawAdapter extends EventEmitter<AdapterEvents> implements AgentAdapter {
  readonly type = 'openclaw';
  readonly name: string;
  readonly #store: CredentialManager;
  readonly #credentials: DeviceCredentials;
  readonly #connection: ConnectionManager;
  /** The last run that has failed in each session. */
  readonly #failedRuns = new Map<string, string>();

  /**
   * An empty url or token counts as not given, so DEFAULT_URL and GATEWAY_TOKEN step in for it.
   * What is left in options, such as reconnectDelay, goes to the connection unchanged.
   */
  constructor({ name = 'openclaw', url, token, ...options }: OpenClawOptions) {
    super();
    this.name = name;
    this.#store = new CredentialManager(name);
    this.#credentials = this.#store.loadOrCreateDeviceCredentials();
    this.#connection = new ConnectionManager({
      ...options,
      name,
      url: url || DEFAULT_URL,
      gatewayToken: token || GATEWAY_TOKEN,
      credentials: this.#credentials,
      saveCredentials: credentials => this.#store.saveDeviceToken(credentials),
    });
    this.#connection.on('connected', () => this.emit('connected'));
    this.#connection.on('disconnected', () => this.emit('disconnected'));
    this.#connection.on('pairing_required', report => this.emit('pairing_required', report));
    this.#connection.on('pairing_complete', report => this.emit('pairing_complete', report));
    // Chat frames go out twice, raw as gateway_event and read as message, so a listener should
    // pick one of the two.
    this.#connection.on('gateway_event', frame => {
      this.emit('gateway_event', frame);
      if (frame.event === 'chat' && frame.payload) this.#hearAgent(frame.payload);
    });
  }

  get connected(): boolean {
    return this.#connection.ready;
  }

  get ready(): boolean {
    return this.#connection.ready;
  }

  /** Also ends well while the approval of this device is awaited: the connection then comes by itself. */
  async connect(): Promise<void> {
    try {
      await this.#connection.connect();
    } catch (error) {
      // The text alone tells a pending approval from a real failure and must match exactly; a
      // wrong token, for instance, still reaches the caller.
      if (messageOf(error) !== 'PAIRING_REQUIRED') throw error;
    }
  }

  async disconnect(): Promise<void> {
    this.#connection.disconnect();
  }

  /**
   * Asks the gateway nothing; it gives the state that the connection has right now.
   */
  async healthCheck(): Promise<boolean> {
    return this.ready;
  }

  /**
   * An empty list can mean no connection, a failed call or a gateway without agents; it doesn't
   * reject for the first two.
   */
  async listAgents(): Promise<(ListedAgent & { sessions: [] })[]> {
    if (!this.ready) return [];
    try {
      const { agents } = await this.#connection.rpcCall<{ agents: GatewayAgent[] }>('agents.list');
      return agents.map(({ id, name }) => ({
        id,
        name: name || id,
        status: 'online',
        sessions: [],
        framework: this.type,
        connected: true,
      }));
    } catch (error) {
      this.#log(`Failed to list agents: ${messageOf(error)}`);
      return [];
    }
  }

  async getAgentStatus(agentId: string): Promise<ListedAgent | null> {
    const agents = await this.listAgents();
    // The id is tried as given too, because an id with a colon of its own, such as "a:b", would be
    // cut to "b".
    return agents.find(({ id }) => id === agentId || id === withoutPrefix(agentId)) ?? null;
  }

  /**
   * Throws without a connection, but a refusal by the gateway comes back as success: false, so
   * callers have to handle both.
   */
  async send(agentId: string, message: AdapterMessage): Promise<OutsideAcceptance | SendFailure> {
    if (!this.ready) throw new Error(`[OpenClaw:${this.name}] Not connected to Gateway`);
    const agent = withoutPrefix(agentId);
    const key = sessionKeyOf(agent);
    // Awaited, since the message names this session by its key. A failure in here is at most
    // logged and doesn't stop the message.
    await this.#openSession(key, agent);
    const text = JSON.stringify(formatMessage(message));
    // New for each call, so the same text sent twice goes out under two keys.
    const idempotencyKey = `msg_${Date.now()}_${Math.random().toString(36).slice(2)}`;
    try {
      const params = { key, message: text, idempotencyKey };
      const sent = await this.#connection.rpcCall<SentMessage | undefined>('sessions.send', params, 30_000);
      // The runId is what the pieces of the reply carry as their messageId. A missing messageId is
      // made up from the time, as the result type demands one.
      return { success: true, runId: sent?.runId, messageId: sent?.messageId || `msg_${Date.now()}` };
    } catch (error) {
      this.#log(`Send failed: ${messageOf(error)}`);
      return { success: false, error: messageOf(error) };
    }
  }

  isDevicePaired(): boolean {
    return Boolean(this.#credentials.deviceToken);
  }

  getDeviceId(): string {
    return this.#credentials.deviceId;
  }

  /** The next adapter of this name is a new device. */
  async resetPairing(): Promise<void> {
    // From here on isDevicePaired says false, while getDeviceId keeps giving the old id, because
    // this adapter doesn't load its credentials again.
    this.#credentials.deviceToken = undefined;
    this.#store.clearAllCredentials();
    await this.disconnect();
    this.#log('Pairing reset');
  }

  /** It is there already but for the first time; without one, the message itself fails. */
  async #openSession(key: string, agentId: string): Promise<void> {
    try {
      const params = { key, agentId, label: 'Morlith Dashboard' };
      await this.#connection.rpcCall('sessions.create', params, 10_000);
    } catch (error) {
      const reason = messageOf(error);
      if (!/already exists|duplicate/i.test(reason)) this.#log(`Session create warning: ${reason}`);
    }
  }

  #hearAgent(payload: Payload): void {
    const message = readChatEvent(payload, this.name);
    if (!message) return;
    // Read from the payload and not from the message, in which readChatEvent has already turned
    // "error" into "final".
    const { state, sessionKey = '', runId = '' } = payload;
    if (state === 'error') {
      // A failure is told more than once.
      if (this.#failedRuns.get(sessionKey) === runId) return;
      // Noted only after the check for a readable message, so failures in foreign sessions leave
      // no entry.
      this.#failedRuns.set(sessionKey, runId);
    }
    this.emit('message', message);
  }

  #log(text: string): void {
    console.log(`[OpenClaw:${this.name}] ${text}`);
  }
}

/**
 * "far:main" is cut after the colon at index 3 and gives "main". Without a colon indexOf gives -1,
 * the cut starts at 0 and the id stays whole.
 */
const withoutPrefix = (agentId: string) => agentId.slice(agentId.indexOf(':') + 1);
