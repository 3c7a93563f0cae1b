import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { addMessage, findTerminalByTaskId } from '../../models/messageLog.ts';
import type { HistoryItem, MessageDetails, ToolStep } from '../../shared/records/chat.ts';
import type { ConnectorId } from '../../shared/records/connectors.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { onTaskEnd, send, type TaskEnd } from '../turns/index.ts';
import { BridgeFailure } from './bridgeFailure.ts';

export interface AgentReply {
  content: string;
  steps: Partial<ToolStep>[];
  thinking: string;
}

export interface AgentBridge {
  /** Has an agent answer a message from the platform; the answer is the id of its task. */
  invoke: (message: PlatformMessage, signal: AbortSignal) => Promise<string>;
  /** Waits for the answer as long as the agent has to do with it. */
  waitForResult: (taskId: string, signal: AbortSignal) => Promise<AgentReply>;
  /** Whether the task has an answer, or may still get one. */
  mayAnswer: (taskId: string) => boolean;
}

interface PlatformMessage {
  agentId: string;
  content: string;
  /** What this chat and this agent have said so far. */
  history?: HistoryItem[];
}

/** The way from one platform to the agents and back. */
export function createAgentBridge(source: ConnectorId): AgentBridge {
  /** The tasks that have not ended; those from before a restart have. */
  const open = new Map<string, Promise<AgentReply | null>>();

  function follow(taskId: string): void {
    const reply = Promise.withResolvers<AgentReply | null>();
    open.set(taskId, reply.promise);
    const release = onTaskEnd(taskId, async end => {
      release();
      open.delete(taskId);
      reply.resolve(replyOf(end));
      return 'store reply';
    });
  }

  return {
    async invoke({ agentId, content, history = [] }, signal) {
      if (signal.aborted) throw new BridgeFailure('Agent invocation aborted', 'invokeUncertain');
      const id = bare(agentId);
      if (!parseAgentMd(id)) throw new BridgeFailure(t('chat.agentDeleted'), 'permanent');
      try {
        const { taskId } = await send(id, {
          type: 'chat',
          content,
          history,
          preempt: false,
          deliveryMode: 'inter',
          isAwaited: true,
          keep: () => recordInbound(id, content, source),
          onAccepted: acceptance => follow(acceptance.taskId),
        });
        return taskId;
      } catch (error) {
        throw new BridgeFailure((error as Error).message, 'invokeUncertain', error);
      }
    },

    async waitForResult(taskId, signal) {
      const reply = await unlessStopped(open.get(taskId) ?? storedReply(taskId), signal);
      if (!reply?.content) throw new BridgeFailure(t('connectors.noAnswer', { taskId }), 'permanent');
      return reply;
    },

    mayAnswer: taskId => open.has(taskId) || Boolean(storedReply(taskId)?.content),
  };
}

async function unlessStopped<Result>(work: Promise<Result> | Result, signal: AbortSignal): Promise<Result> {
  const stopped = Promise.withResolvers<never>();
  const stop = () => stopped.reject(new Error('Result wait aborted'));
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  try {
    return await Promise.race([stopped.promise, work]);
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

/** Nothing for a turn that was broken off: whoever asked would get half a sentence. */
function replyOf({ type, data }: TaskEnd): AgentReply | null {
  switch (type) {
    case 'complete':
      return {
        content: (data.response ?? '').trim(),
        steps: data.steps ?? [],
        thinking: data.thinking ?? '',
      };
    case 'error':
      return { content: (data.message || 'Unknown error').trim(), steps: [], thinking: '' };
    case 'cancelled':
      return null;
  }
}

/** The same of a task that ended before somebody waited for it. */
function storedReply(taskId: string): AgentReply | null {
  const row = findTerminalByTaskId(taskId);
  const { end }: MessageDetails = parse(row?.details_json, {});
  if (!row || (end && end !== 'error')) return null;
  const steps = parse<unknown>(row.steps_json, []);
  return {
    content: (row.content ?? '').trim(),
    steps: Array.isArray(steps) ? steps : [],
    thinking: row.thinking ?? '',
  };
}

function parse<Value>(json: string | null | undefined, fallback: Value): Value {
  try {
    return json ? JSON.parse(json) : fallback;
  } catch {
    return fallback;
  }
}

/** Puts the question into the agent's chat. Without that it is answered all the same. */
function recordInbound(to: string, content: string, connector: ConnectorId): void {
  const message = { type: 'connector_message', from: `connector:${connector}`, to, content };
  const id = randomUUID();
  const timestamp = new Date().toISOString();
  try {
    addMessage({ id, timestamp, ...message });
    broadcast('connector_message', { messageId: id, connector, timestamp, ...message });
  } catch (error) {
    console.warn('[Connector] 入站消息落库失败:', (error as Error).message);
  }
}
