import { t } from '../../../i18n/index.ts';
import type { ConnectorAgents, MessageOrigin } from '../../../shared/records/connectors.ts';
import type { Route } from '../mentions.ts';
import { timeLeft } from '../timeLeft.ts';
import type { DeliveryQueue } from './queue.ts';
import { newRecord, type QueueState } from './records.ts';

const PAUSE_MS = 60 * 60_000;

interface Unanswered {
  key: string;
  origin: MessageOrigin;
  route: Route;
  agents: ConnectorAgents;
}

/**
 * Tells whoever has written why no agent answers. Each chat reads the same sentence once an hour at most: whatever is
 * said to it, a bot on the other side, or an echo, never gets another one without end.
 */
export function tellWhy(state: QueueState, delivery: DeliveryQueue, message: Unanswered): void {
  const { key, origin, route } = message;
  const { hints } = state;
  for (const [told, until] of Object.entries(hints)) if (!timeLeft(until, PAUSE_MS)) delete hints[told];
  const reply = sentenceFor(message);
  const hint = `${origin.chatId}:${reply}`;
  if (hint in hints) {
    delivery.rememberProcessed(key);
    return;
  }
  hints[hint] = new Date(Date.now() + PAUSE_MS).toISOString();
  const record = newRecord({ ...origin, agentId: '', text: route.text });
  delivery.add(key, { ...record, reply, isNotice: true });
}

/** It names nobody but whom they have chosen: whoever knows a name may command that agent. */
function sentenceFor({ route: { agentId, isNamed }, agents }: Unanswered): string {
  const agent = agentId ? agents[agentId] : undefined;
  if (agent) return t('connectors.chosen', { name: agent.alias });
  return t(isNamed ? 'connectors.notFound' : 'connectors.nobody');
}
