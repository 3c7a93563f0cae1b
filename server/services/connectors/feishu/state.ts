import type { HostSettings } from '../cliHost.ts';
import { emptyQueue, type QueueState } from '../delivery/records.ts';
import { type Dictionary, dictionary } from '../dictionary.ts';

export interface FeishuSettings extends HostSettings {
  /** Who answers in admitted chats that have not named anybody. */
  defaultAgentId: string | null;
  /** The chats in which messages are answered that name nobody. */
  allowChats: string[];
  /** The agent to whom a chat has last spoken by name; older files keep it in a record. */
  bindings: Dictionary<string | { agentId: string }>;
}

export interface FeishuState extends QueueState {
  authStatus: 'unauthorized' | 'configured' | 'authorized';
  botStatus: 'authorized' | 'unauthorized';
  userStatus: 'authorized' | 'missing';
  loginStatus: 'idle' | 'waiting' | 'connected';
  /** The platform's id of the app, */
  accountLabel: string | null;
  /** and of its bot, which messages in groups mention. */
  botId: string | null;
  userLabel: string | null;
  lastError: string | null;
  consoleUrl: string | null;
  verificationUrl: string | null;
  deviceAuthExpiresAt: string | null;
  discoveredChats: Dictionary<{ id: string; type: string; senderId: string | null; lastSeenAt: string }>;
}

export const defaultSettings = (): FeishuSettings => ({
  enabled: false,
  agents: dictionary(),
  defaultAgentId: null,
  allowChats: [],
  bindings: dictionary(),
  pendingMaxAttempts: 3,
});

export const emptyState = (): FeishuState => ({
  authStatus: 'unauthorized',
  botStatus: 'unauthorized',
  userStatus: 'missing',
  loginStatus: 'idle',
  accountLabel: null,
  botId: null,
  userLabel: null,
  lastError: null,
  consoleUrl: null,
  verificationUrl: null,
  deviceAuthExpiresAt: null,
  discoveredChats: dictionary(),
  ...emptyQueue(),
});
