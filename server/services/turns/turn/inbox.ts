import type { RuntimeContext, TurnMeta } from '../../../runtime/session/types.ts';
import type { TurnInbox } from '../../../runtime/turn/types.ts';
import type { Acceptance } from '../../../shared/records/chat.ts';
import { hasWritten } from '../exchanges.ts';
import { type Delivery, registerTurn } from '../turnDelivery.ts';
import { isPlainChat, isWork, type TurnMessage } from '../turnMessage.ts';

/** Whether messages from elsewhere may join the turn instead of waiting for its end. */
export function takesMessages(message: TurnMessage): boolean {
  return (
    isPlainChat(message) || (message.type === 'hook' && message.acceptIntra === true && !isWork(message))
  );
}

/** Opens the turn's inbox; what it takes shows in the turn's timeline, and what it leaves is queued again. */
export function openInbox(
  ctx: RuntimeContext,
  meta: TurnMeta & { agentId: string; taskId: string },
  { isChat, requeue }: { isChat: boolean; requeue: (message: TurnMessage) => Promise<Acceptance> },
): TurnInbox {
  const { agentId, taskId } = meta;
  const begunAt = performance.now();
  const ofTurn = { sessionId: agentId, meta };
  return registerTurn({
    agentId,
    taskId,
    // A turn of its own comes with what the agent was asked by the user, and by whom else.
    takes: ({ type, display }) =>
      isChat || type !== 'agent_msg' || hasWritten(agentId, display?.fromAgentId ?? '', begunAt),
    onOffer({ message, deliveryId }) {
      const { display = { kind: 'agent_message', text: '', timestamp: new Date().toISOString() } } = message;
      const content = message.modelContent ?? message.content;
      const notification = { ...display, id: deliveryId, content, pending: true };
      ctx.raise('agent/notification', { ...ofTurn, notification });
    },
    onWithdraw({ deliveryId }) {
      ctx.raise('agent/notification-withdrawn', { ...ofTurn, deliveryId });
    },
    onFallback({ message }: Delivery) {
      const { onAccepted: _alreadyAccepted, ...own } = message;
      requeue({ ...own, deliveryMode: 'inter', preempt: false })
        .then(acceptance => message.onIntraFallback?.(acceptance))
        .catch(error =>
          console.error('[NodeRuntimeChat] A notice could not be queued again:', (error as Error).message),
        );
    },
  });
}
