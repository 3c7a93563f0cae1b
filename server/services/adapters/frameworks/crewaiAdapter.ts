import { EventEmitter } from 'node:events';
import type { Acceptance } from '../../../shared/records/chat.ts';
import type { AgentRecord } from '../../../shared/records/runtime.ts';
import { listAgents } from '../../agents/index.ts';
import { summariseText } from '../../chat/index.ts';
import { send } from '../../turns/index.ts';
import { messageText } from './messageText.ts';
import type { AdapterEvents, AdapterMessage, AdapterOptions, AgentAdapter } from './types.ts';

/** The built-in agent runtime as an adapter. It runs in this process, so there is nothing to open or close. */
export class CrewAIAdapter extends EventEmitter<AdapterEvents> implements AgentAdapter {
  readonly name: string;
  readonly type = 'crewai';
  readonly connected = true;
  readonly ready = true;

  constructor({ name }: AdapterOptions) {
    super();
    this.name = name || 'crewai';
  }

  async connect(): Promise<void> {
    this.emit('connected');
  }

  async disconnect(): Promise<void> {
    this.emit('disconnected');
  }

  async healthCheck(): Promise<boolean> {
    return true;
  }

  async listAgents(): Promise<AgentRecord[]> {
    return listAgents();
  }

  /** The reply comes through the progress intake, where the sender knows it by the task id. */
  async send(agentId: string, message: AdapterMessage | string): Promise<Acceptance> {
    const {
      history = [],
      imagePaths = [],
      jobId = null,
      executionId = null,
      nodeId = null,
    } = typeof message === 'string' ? {} : message;
    return send(agentId, { content: messageText(message), history, imagePaths, jobId, executionId, nodeId });
  }

  async compact(agentId: string, text: string) {
    return { success: true as const, summary: await summariseText(agentId, text) };
  }
}
