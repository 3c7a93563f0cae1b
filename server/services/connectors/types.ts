import type { ConnectorId, ConnectorStatus, QueueView } from '../../shared/records/connectors.ts';
import type { CliResult, RunOptions } from './cli/managedProcess.ts';

/** One chat platform. It tells of each change with `connector_updated`. */
export interface ConnectorHost {
  readonly id: ConnectorId;
  /** Takes up what the last run has left, and starts a connector that is enabled. */
  prepare: () => Promise<void>;
  start: () => Promise<ConnectorStatus>;
  /** `disable`: also after a restart. */
  stop: (options: { disable: boolean }) => Promise<void>;
  beginLogin: () => Promise<object>;
  /** `code`: the digits that the login wants. */
  pollLogin?: (code?: string) => Promise<ConnectorStatus>;
  completeLogin?: () => Promise<ConnectorStatus>;
  /** Gives up a login that is under way; what was connected before goes on. */
  cancelLogin: () => Promise<ConnectorStatus>;
  logout: () => Promise<void>;
  configure?: (patch: Record<string, unknown>) => Promise<ConnectorStatus>;
  queue?: () => QueueView;
  pending?: (action: unknown, key: string, options: OperatorOptions) => Promise<object>;
  clearDeadLetters?: (options: OperatorOptions) => Promise<{ cleared: number }>;
  install?: (version?: string) => Promise<ConnectorStatus>;
  checkUpdate?: () => Promise<object>;
  activate?: (version: unknown) => Promise<object>;
  rollback?: () => Promise<object>;
  listSessions?: () => Promise<ConnectorSession[]>;
  sendMessage?: (chatId: unknown, text: unknown) => Promise<object>;
  /** Runs the official tool; without a folder, it finds and writes no files. */
  run?: (args: string[], options?: RunOptions) => Promise<CliResult>;
  /** Where the login's QR code is, once there is one. */
  qrPath?: () => string;
  getStatus: () => ConnectorStatus;
}

/** What the user says along with an action on the queue. */
export interface OperatorOptions {
  confirm?: unknown;
  taskId?: unknown;
}

/** A chat to which the user may write. */
export interface ConnectorSession {
  chatId: string;
  name: string;
  type: string;
  lastMessageAt: string | null;
}
