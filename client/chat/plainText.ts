import { AGENT_MESSAGE } from '../../server/shared/rules/messages/agentPrompts.ts';
import { readableReply } from '../../server/shared/rules/messages/workflowReply.ts';
import { nameOffers } from './proposals/offers.ts';
import { wordsOfWake } from './wakes.ts';

/** What only Markdown needs. */
const MARKS = /^ *\| *| *\| *$|\*\*|~~|`+|^#+ |^> /gm;
/** Between parts of a text, or below the head of a table. */
const RULE = /^[ |:]*-{2,}[- |:]*$\n?/gm;
/** It may be cut off. */
const LINK = /!?\[([^\]\n]*)\]\([^)\n]*\)?/g;
const CELL_BORDER = /(?<=^ *\|.*) \| /gm;
/** Addresses of links, which aren't shown, may take as much beside the words. */
const ROOM_FOR_MARKS = 1000;

/** The beginning of a message for a place that shows a line or two of it. */
export function plainStart(text: string, length = 500): string {
  return nameOffers(readableReply(withoutHeader(wordsOfWake(text))))
    .slice(0, length + ROOM_FOR_MARKS)
    .replace(RULE, '')
    .replace(LINK, '$1')
    .replace(CELL_BORDER, ' · ')
    .replace(MARKS, '')
    .trimStart()
    .slice(0, length);
}

/** Of a message between agents: what its reader is told about it, the user sees. */
export const withoutHeader = (text: string): string =>
  AGENT_MESSAGE.read(text)?.text.replace(/^\n/, '') ?? text;
