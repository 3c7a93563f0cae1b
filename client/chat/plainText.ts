import { readableReply } from '../../server/shared/rules/workflowReply.ts';
import { nameOffers } from './proposals/offers.ts';
import { wordsOfWake } from './wakes.ts';

/** What kind of message this is, as an agent is told; the user sees it. */
const HEADER = /^\[(?:Agent 间消息|来自 Agent|本回合由钩子)[^\]]*\]\n{0,2}/;
/** What only Markdown needs. */
const MARKS = /\*\*|`+|^#+ |^> /gm;

/** The beginning of a message for a place that shows a line or two of it. */
export function plainStart(text: string, length = 500): string {
  return nameOffers(readableReply(withoutHeader(wordsOfWake(text))))
    .slice(0, length)
    .replace(MARKS, '');
}

export function withoutHeader(text: string): string {
  return text.replace(HEADER, '');
}
