// The chat platforms as the workbench, its HTTP API and the page know them.

export type ConnectorId = 'weixin' | 'wecom' | 'feishu';

/** What a connector says of itself; told anew whenever something of it changes. */
export interface ConnectorStatus {
  id: ConnectorId;
  type: ConnectorId;
  /** Grows with each telling: an older answer that comes late replaces nothing. */
  toldAt: number;
  /** It is meant to run, also after a restart. */
  enabled: boolean;
  status: 'running' | 'degraded' | 'stopped';
  /** `configured`: the platform's app is ready, and nobody has signed in. */
  authStatus: 'unauthorized' | 'waiting' | 'configured' | 'authorized';
  loginStatus: 'idle' | 'waiting' | 'connected';
  accountLabel: string | null;
  agents: ConnectorAgents;
  /** Which agent each chat talks to, in the form of the platform. */
  bindings: Record<string, unknown>;
  queueCounts: { pending: number; deadLetters: number };
  /** How many messages wait for what the user decides about them. */
  undecided: number;
  capabilities: {
    qrLogin: boolean;
    oauthLogin?: boolean;
    inboundAutoRouting: boolean;
    proactiveSend: boolean;
    recovery: boolean;
  };
  lastError: string | null;
  /** The official tool of the platform, where there is one. */
  cliVersions?: CliVersions;
  /** The chats that were seen, the latest first. */
  discoveredChats?: object[];
  botStatus?: 'authorized' | 'unauthorized';
  userStatus?: 'authorized' | 'missing';
  userLabel?: string | null;
  /** The login goes on with digits that the user's phone shows. */
  wantsLoginCode?: boolean;
  /** Where the user goes on with the login. */
  verificationUrl?: string | null;
  /** Where the user grants what the last command lacked. */
  consoleUrl?: string | null;
  /** Who may reach an agent in WeChat; nobody named means its owner. */
  allowFrom?: string[];
  defaultAgentId?: string | null;
  allowChats?: string[];
}

/** The agents that can be reached, by id, and the names by which messages call them. */
export type ConnectorAgents = Record<string, { name: string; alias: string }>;

export interface CliVersions {
  installed: string[];
  current: string | null;
  previous: string | null;
  baseline: string;
}

export type QueueStatus = 'queued' | 'invoking' | 'waiting' | 'sending' | 'uncertain' | 'failed';

/** Who wrote a message on a chat platform, and where. The platform may tell no names. */
export interface MessageOrigin {
  senderId: string | null;
  senderName?: string;
  chatId: string;
  chatName?: string;
  /** Others read and write there, too. */
  isGroup?: boolean;
}

/** A message that has not been answered yet, as the user sees it. */
export interface QueueEntry extends MessageOrigin {
  key: string;
  agentId: string;
  taskId: string | null;
  status: QueueStatus;
  attempts: number;
  createdAt: string;
  lastError: string | null;
  /** The user must look at the platform before the message is handled again. */
  needsReconciliation: boolean;
  /** False where only a task that the user has found can go on. */
  isRetryable: boolean;
  text: string;
}

export interface QueueView {
  pending: QueueEntry[];
  deadLetters: QueueEntry[];
}

export interface ConnectorEvents {
  connector_updated: ConnectorStatus;
}
