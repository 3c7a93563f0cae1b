import { EventEmitter } from 'node:events';
import type { AdapterEvents, AdapterOptions, AgentAdapter } from './types.ts';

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
}
