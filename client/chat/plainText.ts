import { AGENT_MESSAGE } from '../../server/shared/rules/messages/agentPrompts.ts';
import { readableReply } from '../../server/shared/rules/messages/workflowReply.ts';
import { nameOffers } from './proposals/offers.ts';
import { wordsOfWake } from './wakes.ts';

/** What only Markdown needs. */
const MARKS = /\*\*|`+|^#+ |^> /gm;

/** The beginning of a message for a place that shows a line or two of it. */
export function plainStart(text: string, length = 500): string {
  return nameOffers(readableReply(withoutHeader(wordsOfWake(text))))
    .slice(0, length)
    .replace(MARKS, '');
}

/** Of a message between agents: what its reader is told about it, the user sees. */
export const withoutHeader = (text: string): string =>
  AGENT_MESSAGE.read(text)?.text.replace(/^\n/, '') ?? text;
