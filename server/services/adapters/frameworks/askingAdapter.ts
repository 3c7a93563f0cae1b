/*
 * Carries the connection state and the sending of messages for adapters whose framework answers
 * within the request. A subclass supplies `reach` and `ask`; `connect` must have succeeded before
 * `send` will call `ask`. The answer's text travels as a `message` event through `pushReply`,
 * while `send` itself returns whether the asking worked.
 */
import { EventEmitter } from 'node:events';
import { rootCause } from '../../../shared/outside/index.ts';
import type {
  AdapterEvents,
  AdapterMessage,
  AgentAdapter,
  ListedAgent,
  OutsideAcceptance,
  SendFailure,
} from './types.ts';

/**
 * Whatever else `ask` puts in here, such as a thread id, reaches the caller of `send` as well.
 */
export interface Reply {
  result: unknown;
  [member: string]: unknown;
}

/** Asks its framework anew for each message, and has the answer once the agent has finished. */
export abstract class AskingAdapter extends EventEmitter<AdapterEvents> implements AgentAdapter {
  abstract readonly name: string;
  abstract readonly type: string;
  /** The framework's own name. */
  protected abstract readonly title: string;
  /** Who speaks where nobody is named. */
  protected abstract readonly mainAgent: string;
  connected = false;
  ready = false;

  /** Fails if the framework isn't there. */
  protected abstract reach(): Promise<void>;
  /** Asks an agent, and tells its answer with `pushReply`. */
  protected abstract ask(agentId: string, message: AdapterMessage): Promise<Reply>;
  abstract healthCheck(): Promise<boolean>;
  abstract listAgents(): Promise<ListedAgent[]>;

  async connect(): Promise<void> {
    try {
      await this.reach();
    } catch (error) {
      // Node's emitter throws an `error` event that nobody listens to, so `connect` rejects with
      // or without a listener.
      this.emit('error', error as Error);
      throw error;
    }
    this.connected = true;
    this.ready = true;
    this.emit('connected');
  }

  async disconnect(): Promise<void> {
    this.connected = false;
    this.ready = false;
    this.emit('disconnected');
  }

  async getAgentStatus(agentId: string): Promise<ListedAgent | null> {
    const agents = await this.listAgents();
    return agents.find(({ id }) => id === agentId) ?? null;
  }

  async send(agentId: string, message: AdapterMessage | string): Promise<OutsideAcceptance | SendFailure> {
    // Wrong use rejects, here and for an empty message; a failure while asking is returned as
    // `success: false` instead. Callers have to handle both.
    if (!this.ready) throw new Error(`${this.title} not connected`);
    const given = typeof message === 'string' ? { content: message } : message;
    if (!given.content && !given.text) throw new Error('Message content is required');
    try {
      const reply = await this.ask(agentId, given);
      // The reply is spread last, so its own `messageId` would replace the generated one.
      return { success: true, messageId: newMessageId(), ...reply };
    } catch (error) {
      const { message: reason } = rootCause(error);
      this.warn('Failed to send message:', reason);
      return { success: false, error: reason };
    }
  }

  protected pushReply(from: string, content: string, details: object = {}): void {
    this.emit('message', { type: 'chat', from, content, timestamp: new Date().toISOString(), ...details });
  }

  protected warn(...words: string[]): void {
    console.warn(`[${this.title}Adapter]`, ...words);
  }
}

const newMessageId = () => `msg_${Date.now()}`;
