import type { EventEmitter } from 'node:events';
import type { Acceptance, HistoryItem } from '../../../shared/records/chat.ts';
import type { PersonaText } from '../../../shared/records/runtime.ts';

/** What an adapter is created with; the values come from its entry in the settings. */
export interface AdapterOptions {
  name?: string;
  url?: string;
  token?: string;
  port?: number;
}

/** A message that an outside agent framework sends of its own accord. */
export interface PushedMessage {
  type?: string;
  from?: string;
  agent?: string;
  content?: unknown;
  text?: string;
  output?: unknown;
  /** Absent or "final" on a finished message; anything else marks a streamed piece. */
  state?: string;
  [member: string]: unknown;
}

/** What an outside framework says while it decides whether to trust this device. */
export interface PairingReport {
  deviceId?: string;
  message?: string;
  [member: string]: unknown;
}

export interface AdapterEvents {
  connected: [];
  disconnected: [];
  message: [PushedMessage];
  pairing_required: [PairingReport];
  pairing_pending: [PairingReport];
  pairing_complete: [PairingReport];
  /** Whatever else a gateway tells. */
  gateway_event: [object];
  error: [Error];
}

/** An agent as its framework lists it. */
export interface ListedAgent {
  id: string;
  name?: PersonaText;
  role?: PersonaText;
  department?: PersonaText;
  status: string;
  connected: boolean;
  framework: string;
}

/** What callers hand to an adapter; a step of a job brings its content as an object. */
export interface AdapterMessage {
  type?: string;
  content?: string | { fullPrompt?: string; [member: string]: unknown };
  text?: string;
  history?: HistoryItem[];
  imagePaths?: string[];
  preempt?: boolean;
  jobId?: string | null;
  executionId?: string | null;
  nodeId?: string | null;
  /** Which step of the job it is, counted from 1, and of how many. */
  stepIndex?: number;
  totalSteps?: number;
  stepType?: string;
  stepId?: string;
  taskId?: string;
  chatId?: string;
  /** Where an outside framework reports that it has finished. */
  callback?: string;
}

/** An outside framework has taken a message; it pushes its reply, which no task id names. */
export interface OutsideAcceptance {
  success: true;
  messageId: string;
  taskId?: undefined;
  [member: string]: unknown;
}

export interface SendFailure {
  success: false;
  error?: string;
}

/** Joins the workbench to an agent runtime; it reconnects by itself and reports `connected` again. */
export interface AgentAdapter extends EventEmitter<AdapterEvents> {
  readonly name: string;
  readonly type: string;
  readonly connected: boolean;
  readonly ready: boolean;
  readonly port?: number;

  /** Ends well, but not connected, while the other side has to approve this device. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  healthCheck(): Promise<boolean>;
  listAgents(): Promise<ListedAgent[]>;
  /** Answers once the message is accepted; the reply comes later. */
  send(agentId: string, message: AdapterMessage): Promise<Acceptance | OutsideAcceptance | SendFailure>;
  /** Sums a text up with the agent's model; the agent itself doesn't remember it. */
  compact?(agentId: string, text: string): Promise<{ success: true; summary: string }>;
  getDeviceId?(): string;
}
