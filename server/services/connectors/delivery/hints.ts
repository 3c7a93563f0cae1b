import { t } from '../../../i18n/index.ts';
import type { ConnectorAgents, MessageOrigin } from '../../../shared/records/connectors.ts';
import type { Route } from '../mentions.ts';
import { timeLeft } from '../timeLeft.ts';
import type { DeliveryQueue } from './queue.ts';
import { newRecord, type QueueRecord, type QueueState } from './records.ts';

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
export function tellWhy(delivery: DeliveryQueue, message: Unanswered): void {
  const { key, origin, route } = message;
  const record = newRecord({ ...origin, agentId: '', text: route.text });
  delivery.add(key, { ...record, reply: sentenceFor(message), isNotice: true, isHint: true });
}

/** It names nobody but whom they have chosen: whoever knows a name may command that agent. */
function sentenceFor({ route: { agentId, isNamed }, agents }: Unanswered): string {
  const agent = agentId ? agents[agentId] : undefined;
  if (agent) return t('connectors.chosen', { name: agent.alias });
  return t(isNamed ? 'connectors.notFound' : 'connectors.nobody');
}

const hintOf = ({ chatId, reply }: QueueRecord) => `${chatId}:${reply}`;

/** Whether a chat has read the same hint within the hour. */
export const isTold = ({ hints }: QueueState, record: QueueRecord): boolean =>
  record.isHint === true && timeLeft(hints[hintOf(record)], PAUSE_MS) > 0;

/** A hint has gone out. */
export function noteTold({ hints }: QueueState, record: QueueRecord): void {
  if (!record.isHint) return;
  for (const [hint, until] of Object.entries(hints)) if (!timeLeft(until, PAUSE_MS)) delete hints[hint];
  hints[hintOf(record)] = new Date(Date.now() + PAUSE_MS).toISOString();
}
