import type { Acceptance, ChatCard } from '../../../shared/records/chat.ts';
import type { DeliveryMode, Hook, HookType } from '../../../shared/records/hooks.ts';
import type { InboxMessage } from '../../turn/types.ts';

/** How an agent has itself woken later. What can't be done is thrown as a refusal. */
export interface TriggerService {
  registerTrigger: (
    agentId: string,
    trigger: {
      description: string;
      type: HookType;
      config: Record<string, unknown>;
      instruction: string;
      deliveryMode?: DeliveryMode;
    },
  ) => Hook;
  listTriggers: (agentId: string) => Hook[];
  getTrigger: (id: string) => Hook | null;
  pauseTrigger: (id: string) => void;
  resumeTrigger: (id: string) => void;
  deleteTrigger: (id: string) => void;
}

/** Hands a message to another agent, which reads it in its running turn or in one of its own. */
export type SendMessage = (
  agentId: string,
  message: InboxMessage & {
    type: string;
    inter: ChatCard;
    deliveryMode: DeliveryMode;
    preempt: false;
  },
) => Promise<Acceptance>;
