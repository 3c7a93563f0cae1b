import type { TurnInbox } from '../../runtime/turn/types.ts';
import type { Acceptance } from '../../shared/records/chat.ts';
import { keepTrail } from '../../shared/triggerTrail.ts';
import type { TurnMessage } from './turnMessage.ts';

export interface Delivery {
  message: TurnMessage;
  deliveryId: string;
}

/** What the owner of a turn does about the messages that reach it. */
interface InboxOwner {
  agentId: string;
  taskId: string;
  /** Whether the turn knows what a message is about. */
  takes: (message: TurnMessage) => boolean;
  /** Shows the message in the turn's timeline; a failure refuses the message. */
  onOffer: (delivery: Delivery) => void;
  /** The turn ended without reading the message, which then leaves the timeline … */
  onWithdraw: (delivery: Delivery) => void;
  /** … and becomes a turn of its own. */
  onFallback: (delivery: Delivery) => void;
}

interface Inbox extends TurnInbox {
  offer: (message: TurnMessage) => Acceptance | null;
}

/** The inboxes of the running turns, by agent. */
const activeTurns = new Map<string, Inbox>();

/** Opens the inbox of the turn that an agent is about to run. */
export function registerTurn({ agentId, taskId, takes, onOffer, onWithdraw, onFallback }: InboxOwner): Inbox {
  activeTurns.get(agentId)?.close();
  const waiting: (Delivery & { fallBack: () => void })[] = [];
  let isOpen = true;

  const inbox: Inbox = {
    offer(message) {
      if (!isOpen || !takes(message)) return null;
      const delivery = { message, deliveryId: message.deliveryId! };
      onOffer(delivery);
      waiting.push({ ...delivery, fallBack: keepTrail(() => onFallback(delivery)) });
      const { deliveryId } = delivery;
      return { success: true, status: 'processing', taskId, deliveryMode: 'intra', deliveryId };
    },

    drain(consume) {
      const next = waiting[0];
      if (!next || !consume(next.message, next.deliveryId)) return false;
      waiting.shift();
      next.message.onRead?.();
      return true;
    },

    close() {
      if (!isOpen) return;
      isOpen = false;
      if (activeTurns.get(agentId) === inbox) activeTurns.delete(agentId);
      for (const delivery of waiting.splice(0)) {
        try {
          onWithdraw(delivery);
        } catch (error) {
          console.warn('[TurnDelivery] A notice could not be withdrawn:', (error as Error).message);
        }
        delivery.fallBack();
      }
    },
  };
  activeTurns.set(agentId, inbox);
  return inbox;
}

/** Hands a message to the agent's running turn; null when there is none that takes messages. */
export function offer(agentId: string, message: TurnMessage): Acceptance | null {
  return activeTurns.get(agentId)?.offer(message) ?? null;
}
