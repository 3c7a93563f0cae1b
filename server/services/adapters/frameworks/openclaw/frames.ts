import { isRecord } from '../../../../shared/isRecord.ts';
import type { AdapterMessage, PushedMessage } from '../types.ts';

/** One JSON message of the gateway's protocol, in either direction. */
export interface Frame {
  /** A request, its answer, or an event. */
  type: 'req' | 'res' | 'event';
  id?: string;
  method?: string;
  params?: object;
  ok?: boolean;
  event?: string;
  payload?: Payload;
  result?: unknown;
  error?: unknown;
}

/** What is read of the gateway's events and answers. */
export interface Payload extends ChatPayload {
  /** Of the challenge that begins a connection. */
  nonce?: string;
  challenge?: string;
  /** Of the answer that ends the handshake. */
  protocol?: number;
  auth?: { deviceToken?: string; scopes?: string[] };
  error?: unknown;
  errorCode?: unknown;
  /** Of the approval of this device. */
  status?: string;
  requestId?: string;
  id?: string;
  token?: string;
  deviceToken?: string;
  deviceId?: string;
  scopes?: string[];
}

/** What an agent does or says. */
interface ChatPayload {
  message?: { content?: unknown; timestamp?: string };
  errorMessage?: string;
  runId?: string;
  seq?: number;
  sessionKey?: string;
  state?: string;
}

export interface GatewayRefusal {
  /** The gateway's operator has to approve this device first. */
  needsApproval: boolean;
  /** What there is to approve. */
  requestId?: string;
  text: string;
}

const APPROVAL_CODES = /NOT_PAIRED|DEVICE_ID_MISMATCH|DEVICE_NOT_PAIRED|PAIRING_REQUIRED|INVALID_REQUEST/i;
const APPROVAL_TEXTS = /device identity mismatch|not paired|pairing required|unknown requestid/i;

/** Why the gateway doesn't let this device in. Older ones give no details: there, codes and texts must do. */
export function readRefusal({ ok, payload, error }: Frame): GatewayRefusal {
  const reason = payload?.error ?? error ?? payload;
  const text = errorText(reason);
  const details = isRecord(reason) && isRecord(reason.details) ? reason.details : {};
  if (details.code) {
    return {
      needsApproval: details.code === 'PAIRING_REQUIRED',
      requestId: details.requestId as string,
      text,
    };
  }
  const code = payload?.errorCode ?? (isRecord(reason) ? (reason.code ?? reason.message) : reason);
  const needsApproval = ok === undefined || APPROVAL_CODES.test(String(code)) || APPROVAL_TEXTS.test(text);
  return { needsApproval, text };
}

export function errorText(error: unknown): string {
  if (typeof error === 'string') return error;
  return isRecord(error) && typeof error.message === 'string' ? error.message : (JSON.stringify(error) ?? '');
}

/** All that the workbench says to an agent goes into one session, */
export const sessionKeyOf = (agentId: string): string => `agent:${agentId}:morlith`;
/** and what the agent says in others isn't meant for it: the gateway tells of all its conversations. */
const OWN_SESSION = /^agent:(.+):morlith$/;

/** What an agent says; null for what holds no words. Each piece of a streamed reply carries all text so far. */
export function readChatEvent(payload: ChatPayload, adapterName: string): PushedMessage | null {
  const { message, errorMessage, runId, seq, sessionKey, state } = payload;
  const items = Array.isArray(message?.content) ? message.content.filter(isRecord) : [];
  const text = items.map(item => (item.type === 'text' && item.text) || '').join('');
  const hasFailed = state === 'error';
  const content = (hasFailed && errorMessage) || text;
  const agentId = sessionKey ? OWN_SESSION.exec(sessionKey)?.[1] : 'unknown';
  if (!content || !agentId) return null;
  const usesTools = items.some(({ type }) => type === 'tool_use' || type === 'tool_result');
  return {
    messageId: runId || seq,
    type: usesTools ? 'tool_chat' : 'chat',
    agent: `${adapterName}:${agentId}`,
    content,
    timestamp: message?.timestamp || new Date().toISOString(),
    sessionKey,
    // Whoever has asked would wait for ever for the end of a run that has failed.
    state: hasFailed ? 'final' : state,
  };
}

/** What an agent is sent, as JSON. */
export function formatMessage(message: AdapterMessage): object {
  const { type, content, taskId, jobId, stepIndex, chatId } = message;
  const timestamp = new Date().toISOString();
  const members = typeof content === 'string' ? { content } : content;
  switch (type) {
    case 'task_assign':
      return { type, timestamp, taskId, ...members };
    case 'workflow_step':
      return { type, timestamp, jobId, taskId, stepIndex, ...members };
    case 'chat':
      return { type, timestamp, content, chatId };
    default:
      return { type, timestamp, ...message };
  }
}
