import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { addMessage, findTerminalByTaskId } from '../../models/messageLog.ts';
import type { HistoryItem, MessageDetails } from '../../shared/records/chat.ts';
import type { ConnectorId, MessageOrigin } from '../../shared/records/connectors.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { unlessAborted } from '../../shared/unlessAborted.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { onTaskEnd, send } from '../turns/index.ts';
import { type AgentReply, type Outcome, outcomeOf, storedOutcome } from './agentReply.ts';
import { BridgeFailure } from './bridgeFailure.ts';

export interface AgentBridge {
  /** Has an agent answer a message from the platform; the answer is the id of its task. */
  invoke: (message: PlatformMessage, signal: AbortSignal) => Promise<string>;
  /** Waits for the answer as long as the agent has to do with it; fails for good with why there is none. */
  waitForResult: (taskId: string, signal: AbortSignal) => Promise<AgentReply>;
  /** Whether the task has an answer, or may still get one. */
  mayAnswer: (taskId: string) => boolean;
}

interface PlatformMessage {
  agentId: string;
  /** What the agent reads. */
  content: string;
  /** What was written. */
  text: string;
  origin: MessageOrigin;
  /** What this chat and this agent have said so far. */
  history?: HistoryItem[];
}

/** The way from one platform to the agents and back. */
export function createAgentBridge(source: ConnectorId): AgentBridge {
  /** The tasks whose outcome nobody has taken yet. Those from before a restart have ended. */
  const open = new Map<string, Promise<Outcome>>();
  const stored = (taskId: string) => storedOutcome(findTerminalByTaskId(taskId));

  function follow(taskId: string): void {
    const reply = Promise.withResolvers<Outcome>();
    open.set(taskId, reply.promise);
    const release = onTaskEnd(taskId, async end => {
      release();
      reply.resolve(outcomeOf(end));
      return 'store reply';
    });
  }

  return {
    async invoke({ agentId, content, text, origin, history = [] }, signal) {
      if (signal.aborted) throw new BridgeFailure('Agent invocation aborted', 'invokeUncertain');
      const id = bare(agentId);
      if (!parseAgentMd(id)) throw new BridgeFailure(t('chat.agentDeleted'), 'permanent');
      const messageId = randomUUID();
      try {
        const { taskId } = await send(id, {
          type: 'chat',
          content,
          history,
          preempt: false,
          deliveryMode: 'inter',
          isAwaited: true,
          messageId,
          keep: taskId => recordInbound(id, text, source, { messageId, details: { taskId, origin } }),
          onAccepted: acceptance => follow(acceptance.taskId),
        });
        return taskId;
      } catch (error) {
        throw new BridgeFailure((error as Error).message, 'invokeUncertain', error);
      }
    },

    async waitForResult(taskId, signal) {
      const outcome = await unlessAborted(open.get(taskId) ?? stored(taskId), signal);
      open.delete(taskId);
      if (outcome instanceof BridgeFailure) throw outcome;
      return outcome;
    },

    mayAnswer: taskId => open.has(taskId) || !(stored(taskId) instanceof BridgeFailure),
  };
}

/** Puts the question into the agent's chat. Without that it is answered all the same. */
function recordInbound(
  to: string,
  content: string,
  connector: ConnectorId,
  { messageId, details }: { messageId: string; details: MessageDetails },
): void {
  const timestamp = new Date().toISOString();
  const from = `connector:${connector}`;
  const message = {
    ...{ type: 'connector_message', from, to, content, timestamp },
    details: { ...details, state: 'waiting' as const },
  };
  try {
    addMessage({ id: messageId, ...message });
    broadcast('connector_message', { messageId, connector, ...message });
  } catch (error) {
    console.warn('[Connector] 入站消息落库失败:', (error as Error).message);
  }
}
