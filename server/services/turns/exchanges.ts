import { t } from '../../i18n/index.ts';
import { notifyUser } from '../../models/notices.ts';
import { Refusal } from '../../shared/refusal.ts';
import { agentName } from '../../storage/personas/index.ts';

/** Polite agents would answer each other until the user's money is gone. */
const MAX_MESSAGES = 20;

interface Exchange {
  agents: [string, string];
  messages: number;
  /** When each of them last wrote, as `performance.now()` tells it. */
  wroteAt: Record<string, number>;
  /** The user has heard that it was stopped. */
  isTold: boolean;
}

/** What agents have written to each other since somebody else last spoke to one of them. */
const exchanges = new Map<string, Exchange>();

/** Counts a message from one agent to another; refused when the two have had their say. */
export function countMessage(from: string, to: string): void {
  const exchange = exchanges.get(keyOf(from, to)) ?? {
    agents: [from, to],
    messages: 0,
    wroteAt: {},
    isTold: false,
  };
  exchanges.set(keyOf(from, to), exchange);
  if (exchange.messages < MAX_MESSAGES) {
    exchange.messages++;
    exchange.wroteAt[from] = performance.now();
    return;
  }
  const [sender, receiver] = [from, to].map(agentName);
  if (!exchange.isTold) {
    exchange.isTold = true;
    notifyUser('agent_notice', t('chat.exchangeStopped', { sender, receiver, count: MAX_MESSAGES }), from);
  }
  throw new Refusal(
    409,
    `you and ${receiver} have written ${MAX_MESSAGES} messages to each other without a word of the user, a trigger or a step of a job in between. This one was not sent, and the user has been told. Don't try again: end your turn, and say what is still open. The user's next word to one of you lets you go on.`,
    { code: 'EXCHANGE_STOPPED' },
  );
}

const keyOf = (...agents: [string, string]): string => agents.sort().join(' ');

/** Whether one agent has written to another since a moment, and nobody else has spoken to them. */
export const hasWritten = (from: string, to: string, since: number): boolean =>
  (exchanges.get(keyOf(from, to))?.wroteAt[from] ?? 0) > since;

/** Somebody else has spoken to an agent: it may write to others again. */
export function letGoOn(agentId: string): void {
  for (const [key, { agents }] of exchanges) if (agents.includes(agentId)) exchanges.delete(key);
}
